/** Where the keyboard goes in a dialog. */
import { $, $$ } from './dom'

/** The dialog that is there for the person. */
const TOP = '.sheet:not([hidden])'

/**
 * Gives the keyboard to the first field. A form that asks for nothing more than a yes is confirmed by Enter, and a sheet
 * that is only read takes the keys that scroll it.
 */
export function enterSheet(): void {
  const body = $(`${TOP} .sheet-body`)
  if (!body) return
  const field = $(':is(input, select, textarea):not([hidden], :disabled)', body)
  // Whoever were led to a field further down would not see what stands above it.
  const isFurtherDown = field && field.getBoundingClientRect().top > body.getBoundingClientRect().bottom
  const first = isFurtherDown ? null : (field ?? $(`${TOP}.form .btn.primary:enabled`))
  if (!first) body.tabIndex = 0
  enter(first ?? body)
}

/** Goes on to the field that follows a place in its form, or to the button that confirms the form. */
export function goOnFrom(place: Element): void {
  const next = $$(`${TOP} :is(input:not([type=checkbox]), select, textarea, .btn.primary):enabled`).find(
    (control) =>
      place.compareDocumentPosition(control) === Node.DOCUMENT_POSITION_FOLLOWING && control.checkVisibility(),
  )
  if (next) enter(next)
}

/**
 * Goes to the field that a refusal names by its caption, or as a date or an amount: "A customer needs a name". One that
 * begins with the number of a line means a field there.
 */
export function goToNamed(refusal: string): void {
  const [, line] = /^Line (\d+)/.exec(refusal) ?? []
  const fields = $$(`${TOP} ${line ? `tbody tr:nth-child(${line})` : '.sheet-body'} .field`)
  const named = fields.find((field) => namesOf(field).some((name) => plain(refusal).includes(plain(name))))
  const control = (named ?? (line ? fields[0] : null))?.querySelector<HTMLElement>('input, select, textarea')
  if (control) enter(control)
}

/** What a field is called in sentences. Captions of two letters, such as "On", are words of any sentence. */
const namesOf = (field: HTMLElement): string[] =>
  [$('span', field)?.textContent ?? '', ...(/\b(date|amount)\b/.exec(field.className) ?? [])].filter(
    (name) => name.length > 2,
  )

const plain = (words: string): string => ` ${words.toLowerCase().replace(/\W+/g, ' ').trim()} `

function enter(control: HTMLElement): void {
  control.focus()
  if (control instanceof HTMLInputElement) control.select()
}

/** From the last control the tabulator goes on to the first, and back. */
export function turnRound(event: KeyboardEvent): void {
  const controls = $$(`${TOP} :is(a, button, input, select, textarea, [tabindex="0"]):not(:disabled)`).filter(
    (control) => control.checkVisibility(),
  )
  const [from, to] = event.shiftKey ? [controls[0], controls.at(-1)] : [controls.at(-1), controls[0]]
  if (document.activeElement !== from) return
  event.preventDefault()
  to?.focus()
}
