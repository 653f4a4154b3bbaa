/** How far an invoice or a bill is settled, by money and by credit. */

export interface Settlement {
  total: number
  paid: number
  credited: number
  /** Of that, what was given up for lost. */
  writtenOff?: number
  /** Paid and credited together. */
  settled: number
  balance: number
}

export type SettledStatus = 'part paid' | 'paid' | 'credited' | 'written off'

/** How far that is in the words that people see; null before there is any money or credit. */
export function settledStatus({ total, paid, writtenOff, settled }: Settlement): SettledStatus | null {
  if (settled === 0) return null
  if (settled < total) return 'part paid'
  if (writtenOff) return 'written off'
  // What was settled by credit alone was never paid.
  return paid === 0 ? 'credited' : 'paid'
}

/** What is left to pay, in SQL, for a query that has the three sums. */
export const BALANCE = '(total - paid - credited)'

/** Whether anything is, in SQL. Most are settled by money alone, and their credit is then not looked up. */
export const IS_OWED = `(total > paid AND ${BALANCE} > 0)`
