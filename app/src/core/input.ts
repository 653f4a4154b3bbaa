/** Reads the plain values that arrive from outside the engine, where a type is only a promise. */

/**
 * A whole number given as a number or as plain decimal digits, or null for anything else. One too large to be exact is
 * none: the sums that it went into would fail for good.
 */
export function wholeNumber(value: unknown): number | null {
  const number = typeof value === 'string' && /^-?\d+$/.test(value.trim()) ? Number(value) : value
  return typeof number === 'number' && Number.isSafeInteger(number) ? number : null
}

/** Control characters but for tabs and line breaks, and the halves of characters that a careless cut has left. */
const NOT_TYPED = /[^\P{Cc}\t\n\r]|\p{Cs}/gu

/** A value as text, without what nobody can type; nothing at all is empty text. */
export function textOf(value: unknown): string {
  if (value === null || value === undefined) return ''
  if (typeof value === 'object') throw new Error('A text is needed where a list or a record was sent.')
  return String(value).replace(NOT_TYPED, '')
}

/** Much longer ones would not fit into the lists that repeat them on every row, and nobody could ever open those. */
const NAME_MAX = 1000

/** A name or a code, without the space around it. */
export function nameFrom(value: unknown): string {
  const name = textOf(value).trim()
  if (name.length > NAME_MAX) throw new Error(`A name or a code can have ${NAME_MAX} characters at most.`)
  return name
}

/** The words of a typed text in small letters, as a query goes through them; null when there are none. */
export function wordsOf(typed: unknown): string | null {
  const words = textOf(typed).toLowerCase().match(/\S+/g)
  return words && JSON.stringify(words)
}

/** The entry of a table under a name from outside. What every object inherits, such as "constructor", is not in it. */
export function ownValue<T>(table: Record<string, T>, name: string): T | undefined {
  return Object.hasOwn(table, name) ? table[name] : undefined
}
