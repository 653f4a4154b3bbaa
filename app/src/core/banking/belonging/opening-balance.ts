/**
 * Finds the bank rows from before a company came over from another program. Its opening balances have their money, so
 * they are no movements of these books.
 */
import { type Books, rows, transact } from '../../ledger/books'
import { openedOn } from '../../ledger/opening-balances'
import { ignoreBankRow } from '../deciding'

interface EarlyRow {
  id: number
  /** The day of the opening balances. */
  until: string
}

/** The waiting rows of accounts that came over with the company. One that was added later had no balance then. */
export const rowsBeforeOpening = (db: Books): EarlyRow[] =>
  rows(
    db,
    `SELECT r.id, @date AS until FROM bank_rows r JOIN accounts a ON a.id = r.account_id
     WHERE r.status = 'new' AND txn_date <= @date AND a.created_at <= @created_at`,
    { date: null, created_at: null, ...openedOn(db) },
  )

/** Sets all of them aside. */
export const ignoreEarlyRows = (db: Books): { ignored: number } =>
  transact(db, () => {
    const early = rowsBeforeOpening(db)
    for (const { id: rowId, until } of early) {
      ignoreBankRow(db, { rowId, reason: `In the opening balance of ${until}.` })
    }
    return { ignored: early.length }
  })
