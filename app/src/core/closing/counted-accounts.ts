/** The accounts whose money somebody counts, as in a till: the bank tells of other accounts, and not of these. */
import { type Books, value } from '../ledger/books'

/** SQL for whether an account `a` is one of them. */
export const isCounted = (a: string): string => `(${a}.cash_like = 1 AND EXISTS (SELECT 1 FROM import_batches)
  AND ${a}.id NOT IN (SELECT account_id FROM import_batches))`

export const hasCountedMoney = (db: Books, accountId: number): boolean =>
  value(db, `SELECT ${isCounted('a')} FROM accounts a WHERE id = ?`, accountId) === 1
