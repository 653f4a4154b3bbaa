/**
 * Tells of which days a connection to the bank has told again, after an earlier one. Some banks tell a new connection
 * only what is new. Its movements must not be taken for those of the days before, however alike they are.
 */
import { addDays } from '../../dates'
import { type Books, row, rows } from '../../ledger/books'
import { LAST_DATE } from '../../ledger/ranges'
import { DAYS_APART } from '../matching/movements'

/** A row has the names of all connections that have told of it, the first of them in the first place. */
const placeIn = (row: string): string => `instr(' ' || ${row}.connection || ' ', @connection)`

/** Whether a connection may have told again what an earlier one had told of a day. */
export function repeatedBy(db: Books, accountId: number, connection: string): (day: string) => boolean {
  const asked = { accountId, connection: ` ${connection} ` }
  const own = row<{ since: string | null; last: number; daysAgain: number }>(
    db,
    `SELECT MIN(txn_date) AS since, MAX(id) AS last, COUNT(DISTINCT CASE WHEN place > 1 THEN txn_date END) AS daysAgain
     FROM (SELECT id, txn_date, ${placeIn('r')} AS place FROM bank_rows r WHERE account_id = @accountId)
     WHERE place > 0`,
    asked,
  )
  const first = own?.since ?? LAST_DATE
  // A connection that tells of several days again tells of all that follow.
  if (!own || own.daysAgain > 1) return (day) => day >= first
  // Otherwise a day is told as a whole, or not at all. That of the day before may be dated a day later now.
  const since = addDays(first, -1) ?? first
  const leftOut = new Set(daysLeftOut(db, { ...asked, since, last: own.last }))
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
       AND connection <> '' AND corrects_row_id IS NULL AND ${placeIn('r')} = 0
       AND NOT EXISTS (
         SELECT 1 FROM bank_rows n WHERE n.account_id = @accountId AND n.amount_cents = r.amount_cents
           AND n.txn_date BETWEEN date(r.txn_date, '-${DAYS_APART} days') AND date(r.txn_date, '+${DAYS_APART} days')
           AND ${placeIn('n')} > 0)`,
    asked,
  ).map(({ day }) => day)
