/**
 * Tells of which days a connection to the bank has told again, after an earlier one. Some banks tell a new connection
 * only what is new. Its movements must not be taken for those of the days before, however alike they are.
 */
import { addDays } from '../../dates'
import { type Books, row, rows } from '../../ledger/books'
import { LAST_DATE } from '../../ledger/ranges'
import { isToldBy } from '../bank-rows'
import { DAYS_APART } from '../matching/days'

/** Whether a connection may have told again what an earlier one had told of a day. */
export function repeatedBy(db: Books, accountId: number, connection: string): (day: string) => boolean {
  const asked = { accountId, connection }
  const own = row<{ first: string | null; last: number }>(
    db,
    `SELECT MIN(txn_date) AS first, MAX(id) AS last FROM bank_rows r WHERE account_id = @accountId AND ${isToldBy('r', '@connection')}`,
    asked,
  )
  const first = own?.first ?? LAST_DATE
  // A day is told as a whole, or not at all. That of the day before may be dated a day later now.
  const since = addDays(first, -1)
  const leftOut = new Set(daysLeftOut(db, { ...asked, since, last: own?.last ?? 0 }))
  return (day) => day >= since && !leftOut.has(day)
}

/** The days with a movement of an earlier connection that can be none of those of which this one tells. */
const daysLeftOut = (
  db: Books,
  asked: { accountId: number; connection: string; since: string; last: number },
): string[] =>
  rows<{ day: string }>(
    db,
    `SELECT DISTINCT txn_date AS day FROM bank_rows r
     WHERE account_id = @accountId AND txn_date >= @since AND id < @last
       AND connection <> '' AND corrects_row_id IS NULL AND NOT ${isToldBy('r', '@connection')}
       AND NOT EXISTS (
         SELECT 1 FROM bank_rows n WHERE n.account_id = @accountId AND n.amount_cents = r.amount_cents
           AND n.txn_date BETWEEN date(r.txn_date, '-${DAYS_APART} days') AND date(r.txn_date, '+${DAYS_APART} days')
           AND ${isToldBy('n', '@connection')})`,
    asked,
  ).map(({ day }) => day)
