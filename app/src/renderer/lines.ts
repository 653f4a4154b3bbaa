/** Tables whose lines are typed, such as those of an invoice or a journal entry: lines come and go, and Enter leads on. */
import { html, type Markup } from '../core/html'

/** Takes its line away, as `onRemove` says. `what` names the line for those who hear the page. */
export const removeButton = (what = 'line'): Markup =>
  html`<button class="remove" tabindex="-1" aria-label="Remove this ${what}">×</button>`

/** The line that a control stands on. */
export const lineOf = (control: EventTarget | null): HTMLElement => (control as Element).closest('tr') as HTMLElement

export function appendLine(body: HTMLElement, line: Markup): HTMLElement {
  body.insertAdjacentHTML('beforeend', line.text)
  return body.lastElementChild as HTMLElement
}

/** Runs an action for the line whose `removeButton` is pressed, now or on lines still to come. */
export function onRemove(body: HTMLElement, action: (line: HTMLElement) => void): void {
  body.addEventListener('click', ({ target }) => {
    if ((target as Element).closest('.remove')) action(lineOf(target))
  })
}

/**
 * Enter goes on from each field of a form to the one that is typed next, in place of confirming the whole, which
 * Ctrl+Enter still does.
 */
export function goOnWithEnter(form: HTMLElement, nextOf: (field: HTMLElement) => HTMLElement | null | undefined): void {
  form.addEventListener('keydown', (event) => {
    const field = event.target as HTMLElement
    if (event.key !== 'Enter' || event.ctrlKey || event.metaKey || !field.matches('input, select')) return
    event.preventDefault()
    const next = nextOf(field)
    next?.focus()
    if (next instanceof HTMLInputElement) next.select()
  })
}
