/**
 * The numbers that accounts had in the program a company came over from. They are kept because that program, and others
 * made for it, still name accounts by them.
 */
import { type Books, insert, rows } from '../ledger/books'
import { digitsOf, type NumberedBefore } from './planned-accounts'

/** Remembers the old numbers. `ids` holds the ids of the accounts by their numbers here. */
export function keepOldNumbers(db: Books, numbers: NumberedBefore[], ids: Map<string, number>): void {
  for (const { number, code } of numbers) {
    insert(db, 'old_account_numbers', { number: digitsOf(number), account_id: ids.get(code) ?? null })
  }
}

/** Makes the function that gives the id of an account by its old number; null for a company that keeps none. */
export function byOldNumber(db: Books): ((number: string) => number | undefined) | null {
  const kept = rows<{ number: string; account_id: number }>(db, 'SELECT * FROM old_account_numbers')
  const ids = new Map(kept.map(({ number, account_id }) => [number, account_id]))
  return ids.size > 0 ? (number) => ids.get(digitsOf(number)) : null
}
