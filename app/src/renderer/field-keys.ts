/** Keys and presses in the fields of the page. */
import type { Markup } from '../core/html'
import { $, whenDrawn } from './dom'

export function wireFieldKeys(): void {
  takeWhole()
  // A sheet has its own ways with Enter. In the bar above a report it asks for the report, in a row it does what the row is
  // there for, and in a panel that asks for something what its foot offers. A key that is held down does it once.
  document.addEventListener('keydown', (event) => {
    const field = event.target as Element
    if (event.key !== 'Enter' || event.repeat || event.defaultPrevented || !field.matches('input, select')) return
    $(':is(.rp-bar, tr):focus-within .btn.primary, .panel-body:focus-within + .panel-foot .btn.primary')?.click()
  })
}

/** Stands in the tag around fields that ask for something to look at: Enter in them asks, and does not end the dialog. */
export const onEnter = (ask: () => Promise<void>): Markup =>
  whenDrawn((place) =>
    place.addEventListener('keydown', (event) => {
      if (event.key !== 'Enter') return
      event.preventDefault()
      ask()
    }),
  )

/** The press that brings the keyboard into a figure or a choice takes its text whole, as the tabulator does. */
function takeWhole(): void {
  let entered: EventTarget | null = null
  document.addEventListener('focusin', ({ target }) => {
    entered = target
  })
  document.addEventListener('click', ({ target }) => {
    const isFigure =
      target instanceof HTMLInputElement && target.closest('.field:is(.figure, .amount, .date, .combo)') !== null
    // The next press sets the caret.
    if (isFigure && target === entered && target.selectionStart === target.selectionEnd) target.select()
    entered = null
  })
}
