/**
 * The controls of a form. Each is plain markup that needs no wiring: dates and amounts tidy what was typed as soon as
 * the field is left. Put one inside `field` to give it a caption, or pass `label` where a caption has no room.
 */

import { addDays, isDate } from '../core/dates'
import { type Drawable, html, type Markup } from '../core/html'
import { value } from './dom'
import { cents, expandDate, money } from './format'

export interface FieldLook {
  label?: string
  placeholder?: string
  disabled?: boolean
  class?: string
}

/** A control under its caption. */
export const field = (caption: string, control: Markup, hint?: Markup | string): Markup =>
  html`<label class="field"><span>${caption}</span>${control}${hint && html`<small>${hint}</small>`}</label>`

export const textInput = (id: string, filledIn?: string | null, look?: FieldLook): Markup =>
  html`<input id="${id}" value="${filledIn}" autocomplete="off" ${looks(look)}>`

/** A date that may be typed short: "3/7", "t". Read it with `dateOf`. */
export const dateInput = (id: string, filledIn?: string | null, look?: FieldLook): Markup =>
  html`<input id="${id}" value="${filledIn}" data-date autocomplete="off" ${looks({ placeholder: 'YYYY-MM-DD', ...look })}>`

/** An amount of money. Read it with `centsOf`. */
export const amountInput = (id: string, amountCents?: number | null, look?: FieldLook): Markup =>
  html`<input id="${id}" value="${money(amountCents)}" data-amount inputmode="decimal" autocomplete="off" ${looks({ ...look, class: `num ${look?.class ?? ''}` })}>`

/** The date in a field. A day that no year has would pass into the books, and be missing from every month's report. */
export function dateOf(selector: string, within?: ParentNode): string {
  const date = expandDate(value(selector, within))
  if (isDate(date) && !isDay(date)) throw new Error(`There is no ${date} in the calendar.`)
  return date
}

/** The same for a date that may be left out: the blank field would mean today. */
export const dateIfAny = (selector: string): string | null => (value(selector) ? dateOf(selector) : null)

const isDay = (date: string) => addDays(date, 0) !== null

export const centsOf = (selector: string, within?: ParentNode): number | null => cents(value(selector, within))

export const checkBox = (id: string, words: Markup | string, isChecked = false): Markup =>
  html`<label class="check"><input type="checkbox" id="${id}" ${isChecked && 'checked'}><span>${words}</span></label>`

export interface Choice {
  value: string | number
  words: string
}

/** Accounts, items and the like as choices, each by its code. */
export const byCode = (records: readonly { code: string; name: string }[]): Choice[] =>
  records.map(({ code, name }) => ({ value: code, words: `${code} ${name}` }))

/** The same, each by its id. */
export const byId = (records: readonly { id: number; code: string; name: string }[]): Choice[] =>
  records.map(({ id, code, name }) => ({ value: id, words: `${code} ${name}` }))

export const select = (
  id: string,
  choices: readonly Choice[],
  chosen?: string | number | null,
  look?: FieldLook,
): Markup => html`<select id="${id}" ${looks(look)}>${options(choices, chosen)}</select>`

export const options = (choices: readonly Choice[], chosen?: string | number | null): Markup =>
  html`${choices.map(
    (choice) =>
      html`<option value="${choice.value}" ${String(choice.value) === String(chosen) && 'selected'}>${choice.words}</option>`,
  )}`

export function looks({ label, placeholder, disabled, class: classes }: FieldLook = {}): Drawable {
  return [
    label ? html` aria-label="${label}"` : '',
    placeholder ? html` placeholder="${placeholder}"` : '',
    classes ? html` class="${classes}"` : '',
    disabled ? html` disabled` : '',
  ]
}

/** Tidies a date or an amount as soon as it has been typed, before anybody else hears of the change. */
export function wireFields(): void {
  document.addEventListener(
    'change',
    ({ target }) => {
      if (!(target instanceof HTMLInputElement) || !target.value) return
      if ('date' in target.dataset) {
        target.value = expandDate(target.value)
        target.ariaInvalid = isDay(target.value) ? null : 'true'
      }
      if ('amount' in target.dataset) {
        const amountCents = cents(target.value)
        target.ariaInvalid = amountCents === null ? 'true' : null
        if (amountCents !== null) target.value = money(amountCents)
      }
    },
    true,
  )
}
