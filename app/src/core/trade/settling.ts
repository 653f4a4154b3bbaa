/** How far an invoice or a bill is settled, by money and by credit. */

export interface Settlement {
  total: number
  paid: number
  credited: number
  /** The part of `credited` that was written off. */
  writtenOff?: number
  /** Paid and credited together. */
  settled: number
  balance: number
}

export type SettledStatus = 'part paid' | 'paid' | 'credited' | 'written off'

/** How far it is settled, in the words that people see; null before any money or credit. */
export function settledStatus({ total, paid, writtenOff, settled }: Settlement): SettledStatus | null {
  if (settled === 0) return null
  if (settled < total) return 'part paid'
  if (writtenOff) return 'written off'
  // Settled by credit alone, so it was never paid.
  return paid === 0 ? 'credited' : 'paid'
}

/** What is left to pay, in SQL, for a query that has `total`, `paid` and `credited`. */
export const BALANCE = '(total - paid - credited)'

/**
 * Whether anything is left to pay, in SQL. The first condition is there for speed: where money alone has settled a
 * document, its credit is not looked up.
 */
export const IS_OWED = `(total > paid AND ${BALANCE} > 0)`
