/** Reads the plain values that arrive from outside the engine, where a type is only a promise. */

/**
 * A whole number given as a number or as plain decimal digits, or null for anything else. One too large to be exact is
 * none: the sums that it went into would fail for good.
 */
export function wholeNumber(value: unknown): number | null {
  const number = typeof value === 'string' && /^-?\d+$/.test(value.trim()) ? Number(value) : value
  return typeof number === 'number' && Number.isSafeInteger(number) ? number : null
}

/** A value as text; nothing at all is empty text. */
export const textOf = (value: unknown): string => (value === null || value === undefined ? '' : String(value))

/** The words of a typed text in small letters, as a query goes through them; null when there are none. */
export function wordsOf(typed: unknown): string | null {
  const words = textOf(typed).toLowerCase().match(/\S+/g)
  return words && JSON.stringify(words)
}

/** The entry of a table under a name from outside. What every object inherits, such as "constructor", is not in it. */
export function ownValue<T>(table: Record<string, T>, name: string): T | undefined {
  return Object.hasOwn(table, name) ? table[name] : undefined
}
