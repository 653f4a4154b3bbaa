/** Moves the focus within dialogs, menus and the like. */
import { $, $$ } from './dom'

/** The visible sheet. */
const TOP = '.sheet:not([hidden])'

/**
 * Focuses the first field of the visible sheet. A form without fields focuses its main button, so that Enter confirms
 * it. A sheet for reading is focused itself, so that keys scroll it.
 */
export function enterSheet(): void {
  const body = $(`${TOP} .sheet-body`)
  if (!body) return
  const field = $(':is(input, select, textarea):not([hidden], :disabled)', body)
  // A field below the visible part is not focused: scrolling to it would hide what stands above.
  const isFurtherDown = field && field.getBoundingClientRect().top > body.getBoundingClientRect().bottom
  const first = isFurtherDown ? null : (field ?? $(`${TOP}.form .btn.primary:enabled`))
  if (!first) body.tabIndex = 0
  enter(first ?? body)
}

/** Focuses the next field of the form, or the button that confirms it. */
export function goOnFrom(place: Element): void {
  const next = $$(`${TOP} :is(input:not([type=checkbox]), select, textarea, .btn.primary):enabled`).find(
    (control) =>
      place.compareDocumentPosition(control) === Node.DOCUMENT_POSITION_FOLLOWING && control.checkVisibility(),
  )
  if (next) enter(next)
}

/**
 * Focuses the field that an error message is about. The message names it by its caption, or as a date or an amount. If
 * it begins with "Line 3", a field in that line is meant.
 */
export function goToNamed(refusal: string): void {
  const [, line] = /^Line (\d+)/.exec(refusal) ?? []
  const fields = $$(`${TOP} ${line ? `tbody tr:nth-child(${line})` : '.sheet-body'} .field`)
  const named = fields.find((field) => namesOf(field).some((name) => plain(refusal).includes(plain(name))))
  const control = (named ?? (line ? fields[0] : null))?.querySelector<HTMLElement>('input, select, textarea')
  if (control) enter(control)
}

/**
 * The words by which a message may name a field. Captions of two letters, such as "On", are left out, since they occur
 * in any sentence.
 */
const namesOf = (field: HTMLElement): string[] =>
  [$('span', field)?.textContent ?? '', ...(/\b(date|amount)\b/.exec(field.className) ?? [])].filter(
    (name) => name.length > 2,
  )

const plain = (words: string): string => ` ${words.toLowerCase().replace(/\W+/g, ' ').trim()} `

function enter(control: HTMLElement): void {
  control.focus()
  if (control instanceof HTMLInputElement) control.select()
}

/** Keeps the Tab key within the sheet: after the last control comes the first. */
export function turnRound(event: KeyboardEvent): void {
  const controls = $$(`${TOP} :is(a, button, input, select, textarea, [tabindex="0"]):not(:disabled)`).filter(
    (control) => control.checkVisibility(),
  )
  const [from, to] = event.shiftKey ? [controls[0], controls.at(-1)] : [controls.at(-1), controls[0]]
  if (document.activeElement !== from) return
  event.preventDefault()
  to?.focus()
}

/** Moves the focus from one of some controls to the next with the arrow keys. */
export function moveAmong(controls: HTMLElement[], event: KeyboardEvent): void {
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
  if (!step) return
  event.preventDefault()
  const at = controls.indexOf(document.activeElement as HTMLElement)
  controls.at((at + step) % controls.length)?.focus()
}
