/**
 * Finds the bank rows from before the books began. Their opening balances have that money, so the rows are no movements
 * of these books.
 */
import { addDays, monthEnd } from '../../dates'
import { type Books, row, rows } from '../../ledger/books'
import { openedOn } from '../../ledger/opening-balances'
import { IS_REVERSED } from '../../ledger/replacements'
import { DAYS_APART } from '../matching/movements'

/** The waiting rows of that time, each with the last day that the opening balance of its account contains. */
export function rowsBeforeOpening(db: Books): Map<{ id: number }, string> {
  const accounts = rows<{ id: number }>(db, "SELECT DISTINCT account_id AS id FROM bank_rows WHERE status = 'new'")
  return new Map(
    accounts.flatMap(({ id }) => {
      const until = cameOver(db, id) ?? typedUntil(db, id)
      return until === null ? [] : rowsThrough(db, id, until).map((early): [{ id: number }, string] => [early, until])
    }),
  )
}

const rowsThrough = (db: Books, accountId: number, until: string): { id: number }[] =>
  rows(db, "SELECT id FROM bank_rows WHERE status = 'new' AND account_id = ? AND txn_date <= ?", accountId, until)

/**
 * The day on which an account came over from another program. One that was added later had no balance then.
 */
function cameOver(db: Books, accountId: number): string | null {
  const opened = openedOn(db)
  const isOlder =
    opened && row(db, 'SELECT 1 FROM accounts WHERE id = ? AND created_at <= ?', accountId, opened.created_at)
  return isOlder ? opened.date : null
}

/** Among how many of an account's first movements its opening balance is looked for. */
const FIRST_MOVEMENTS = 100

/**
 * The last day in an opening balance that was typed in the journal: money that came from the owner, on an account of
 * which the books had nothing earlier by then. Where the bank tells of just that money, the owner has paid it in. On the
 * last day of a month, it is the balance of that evening.
 */
function typedUntil(db: Books, accountId: number): string | null {
  const opening = row<{ dated: string }>(
    db,
    `SELECT dated FROM (
       SELECT id, entry_id, dated, debit_cents - credit_cents AS cents FROM journal_lines
       WHERE account_id = @accountId ORDER BY dated, id LIMIT @most) l
       JOIN journal_entries e ON e.id = entry_id
     WHERE source = 'manual' AND NOT ${IS_REVERSED}
       AND NOT EXISTS (SELECT 1 FROM journal_lines WHERE account_id = @accountId AND dated < l.dated AND id < l.id)
       AND 0 < (SELECT SUM(credit_cents - debit_cents) FROM journal_lines o JOIN accounts a ON a.id = account_id
                WHERE o.entry_id = e.id AND type = 'equity')
       AND NOT EXISTS (
         SELECT 1 FROM bank_rows WHERE account_id = @accountId AND amount_cents = cents
           AND ABS(JULIANDAY(txn_date) - JULIANDAY(l.dated)) <= @apart)
     ORDER BY dated, l.id LIMIT 1`,
    { accountId, most: FIRST_MOVEMENTS, apart: DAYS_APART },
  )
  if (!opening) return null
  const { dated } = opening
  return dated === monthEnd(dated.slice(0, 7)) ? dated : addDays(dated, -1)
}
