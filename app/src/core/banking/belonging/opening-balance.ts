/**
 * Finds the bank rows from before a company came over from another program. Its opening balances have their money, so
 * they are no movements of these books.
 */
import { type Books, rows } from '../../ledger/books'
import { openedOn } from '../../ledger/opening-balances'

/**
 * The waiting rows of accounts that came over with the company, each with the day of the opening balances. An account
 * that was added later had no balance then.
 */
export const rowsBeforeOpening = (db: Books): Map<{ id: number }, string> =>
  new Map(
    rows<{ id: number; until: string }>(
      db,
      `SELECT r.id, @date AS until FROM bank_rows r JOIN accounts a ON a.id = r.account_id
       WHERE r.status = 'new' AND txn_date <= @date AND a.created_at <= @created_at`,
      { date: null, created_at: null, ...openedOn(db) },
    ).map(({ id, until }) => [{ id }, until]),
  )
