/**
 * Reads the plain values that arrive from outside the engine, where a type is only a promise. Whatever ends in "From"
 * refuses what is not of its kind, in the caller's own sentence, and gives back what it has checked: that is what goes
 * on, and what is stored.
 */
import { addDays, DAYS_MAX, isDate } from './dates'

/**
 * A whole number given as a number or as plain decimal digits, or null for anything else. One too large to be exact is
 * none: the sums that it went into would fail for good.
 */
export function wholeNumber(value: unknown): number | null {
  const number = typeof value === 'string' && /^-?\d+$/.test(value.trim()) ? Number(value) : value
  return typeof number === 'number' && Number.isSafeInteger(number) ? number : null
}

/** A whole number with its bounds, such as a rate in basis points. */
export function wholeFrom(value: unknown, refusal: string, least = -Infinity, most = Infinity): number {
  const number = wholeNumber(value)
  if (number === null || number < least || number > most) throw new Error(refusal)
  return number
}

/** Cents on either side of nothing. */
export const centsFrom = (value: unknown, refusal: string): number => wholeFrom(value, refusal)

/** Cents that change hands: above 0. */
export const amountFrom = (value: unknown, refusal: string): number => wholeFrom(value, refusal, 1)

/** Cents for one unit, which may cost nothing. */
export const priceFrom = (value: unknown, refusal: string): number => wholeFrom(value, refusal, 0)

/** Thousandths of a unit, above 0. */
export const quantityFrom = (value: unknown, refusal: string): number => wholeFrom(value, refusal, 1)

export const idFrom = (value: unknown, refusal: string): number => wholeFrom(value, refusal, 1)

/** A number of days that leads to a day of the calendar. */
export const daysFrom = (value: unknown, refusal: string, least = 0): number =>
  wholeFrom(value, refusal, least, DAYS_MAX)

/** A year as a number: text is refused, also when it reads as one. */
export const yearFrom = (value: unknown, refusal: string): number =>
  wholeFrom(typeof value === 'number' ? value : null, refusal, 1900, 2200)

/** A month, "2026-03". */
export function monthFrom(value: unknown, refusal: string): string {
  if (typeof value !== 'string' || !/^\d{4}-(0[1-9]|1[0-2])$/.test(value)) throw new Error(refusal)
  return value
}

/** A day of the calendar, "2026-03-31". */
export function dayFrom(value: unknown, refusal: string): string {
  if (!isDate(value) || addDays(value, 0) === null) throw new Error(refusal)
  return value
}

/** Both ends of a period, as days. */
export const periodFrom = (period: { from?: unknown; to?: unknown }, refusal: string) => ({
  from: dayFrom(period.from, refusal),
  to: dayFrom(period.to, refusal),
})

export function oneOf<Word extends string>(value: unknown, words: readonly Word[], refusal: string): Word {
  const found = words.find((word) => word === value)
  if (found === undefined) throw new Error(refusal)
  return found
}

/** A list that has something in it. Its members are still to be read. */
export function listFrom<Member>(value: Member[], refusal: string, least = 1): Member[] {
  if (!Array.isArray(value) || value.length < least) throw new Error(refusal)
  return value
}

/** Control characters but for tabs and line breaks, and the halves of characters that a careless cut has left. */
const NOT_TYPED = /[^\P{Cc}\t\n\r]|\p{Cs}/gu

/** A text of any length without what nobody can type. */
export const typedPartOf = (text: string): string => text.replace(NOT_TYPED, '')

/** More than the longest letter. Whatever takes a text apart or compares it is quick up to here. */
export const TEXT_MAX = 20_000

const TOO_LONG = `A text can have ${TEXT_MAX} characters at most.`

/** More than anybody types or ticks, and little enough to go through while others wait. */
const VALUES_MAX = 100_000
const DEPTH_MAX = 100

/**
 * Refuses a payload that would keep everybody waiting: one with more values than an operation goes through in a moment, or
 * with a longer text than any, which in the place of a list or a record would be taken apart letter by letter. Only a file
 * in base64 may be as long as it is.
 */
export function checkSize(payload: unknown): void {
  let count = 0
  const check = (value: unknown, depth: number): void => {
    if (++count > VALUES_MAX || depth > DEPTH_MAX)
      throw new Error(`That is too much at once: send at most ${VALUES_MAX} values.`)
    if (typeof value === 'string' && value.length > TEXT_MAX) throw new Error(TOO_LONG)
    if (value === null || typeof value !== 'object') return
    if (Array.isArray(value)) for (const member of value) check(member, depth + 1)
    else for (const name in value) if (name !== 'base64') check((value as Record<string, unknown>)[name], depth + 1)
  }
  check(payload, 0)
}

/** A value as text, without what nobody can type; nothing at all is empty text. */
export function textOf(value: unknown): string {
  if (value === null || value === undefined) return ''
  if (typeof value === 'object') throw new Error('A text is needed where a list or a record was sent.')
  const text = String(value)
  if (text.length > TEXT_MAX) throw new Error(TOO_LONG)
  return typedPartOf(text)
}

/** A text that says something. */
export function textFrom(value: unknown, refusal: string): string {
  const text = textOf(value)
  if (!text.trim()) throw new Error(refusal)
  return text
}

/** Much longer ones would not fit into the lists that repeat them on every row, and nobody could ever open those. */
const NAME_MAX = 1000

/** A name or a code, without the space around it. */
export function nameFrom(value: unknown, refusal: string): string {
  const name = textFrom(value, refusal).trim()
  if (name.length > NAME_MAX) throw new Error(`A name or a code can have ${NAME_MAX} characters at most.`)
  return name
}

/** Every row of a table is compared with it, so it is no longer than what people look for. */
const SEARCHED_MAX = 200

/** A text to look for, without the space around it. */
export function searchedFrom(value: unknown): string {
  const text = textOf(value).trim()
  if (text.length > SEARCHED_MAX) throw new Error(`A text to look for can have ${SEARCHED_MAX} characters at most.`)
  return text
}

/** The words of a text to look for in small letters, as a query goes through them; null when there are none. */
export function wordsOf(typed: unknown): string | null {
  const words = searchedFrom(typed).toLowerCase().match(/\S+/g)
  return words && JSON.stringify(words)
}

/** The entry of a table under a name from outside. What every object inherits, such as "constructor", is not in it. */
export function ownValue<T>(table: Record<string, T>, name: string): T | undefined {
  return Object.hasOwn(table, name) ? table[name] : undefined
}

/** What a JSON text holds; undefined when it is none. */
export function parsed(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}
