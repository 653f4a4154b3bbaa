/** Handles Enter and clicks in fields outside of dialogs. */
import type { Markup } from '../../../core/html'
import { $, whenDrawn } from '../dom'

export function wireFieldKeys(): void {
  takeWhole()
  // Enter presses the main button of the report's bar, the row or the panel that the field belongs to. Dialogs handle
  // Enter themselves. A key that is held down counts once.
  document.addEventListener('keydown', (event) => {
    const field = event.target as Element
    if (event.key !== 'Enter' || event.repeat || event.defaultPrevented || !field.matches('input, select')) return
    $(':is(.rp-bar, tr):focus-within .btn.primary, .panel-body:focus-within + .panel-foot .btn.primary')?.click()
  })
}

/**
 * Runs an action on Enter in the fields of an element, instead of confirming the dialog. It is written inside the
 * element's tag.
 */
export const onEnter = (ask: () => Promise<void>): Markup =>
  whenDrawn((place) =>
    place.addEventListener('keydown', (event) => {
      if (event.key !== 'Enter') return
      event.preventDefault()
      ask()
    }),
  )

/** The click that focuses a number or a list selects its whole text, as the Tab key does. */
function takeWhole(): void {
  let entered: EventTarget | null = null
  document.addEventListener('focusin', ({ target }) => {
    entered = target
  })
  document.addEventListener('click', ({ target }) => {
    const isFigure =
      target instanceof HTMLInputElement && target.closest('.field:is(.figure, .amount, .date, .combo)') !== null
    // Only the first click selects everything; the next one sets the cursor.
    if (isFigure && target === entered && target.selectionStart === target.selectionEnd) target.select()
    entered = null
  })
}
