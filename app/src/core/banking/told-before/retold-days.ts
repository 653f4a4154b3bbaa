/**
 * Tells of which days a connection to the bank has told again, after an earlier one. Some banks tell a new connection
 * only what is new. Its movements must not be taken for those of the days before, however alike they are.
 */
import { type Books, rows } from '../../ledger/books'
import { IS_FED } from '../bank-rows'
import { DAYS_APART } from '../matching/movements'

/** A day of the time of which a new connection tells. */
interface ToldDay {
  day: string
  /** Whether a movement is known that it has told after an earlier connection. */
  isToldAgain: 0 | 1
  /** Whether it tells nothing that could be one of the movements of which an earlier one had told. */
  isLeftOut: 0 | 1
}

/** Whether a connection may have told again what an earlier one had told of a day. */
export function retoldBy(db: Books, accountId: number, connection: string): (day: string) => boolean {
  // A row has the names of all connections that have told of it, the first of them in the first place.
  const placeIn = (row: string) => `instr(' ' || ${row}.connection || ' ', @connection)`
  const days = rows<ToldDay>(
    db,
    `WITH fed AS MATERIALIZED (
       SELECT r.id, txn_date, amount_cents, ${placeIn('r')} AS place
       FROM bank_rows r JOIN import_batches b ON b.id = r.batch_id
       WHERE r.account_id = @accountId AND corrects_row_id IS NULL AND ${IS_FED}
     ), own AS (SELECT MIN(txn_date) AS since, MAX(id) AS last FROM fed WHERE place > 0)
     SELECT txn_date AS day, MAX(place > 1) AS isToldAgain,
       MAX(place = 0 AND NOT EXISTS (
         SELECT 1 FROM bank_rows n WHERE n.account_id = @accountId AND n.amount_cents = fed.amount_cents
           AND n.txn_date BETWEEN date(fed.txn_date, @before) AND date(fed.txn_date, @after) AND ${placeIn('n')} > 0
       )) AS isLeftOut
     FROM fed, own WHERE txn_date >= since AND id < last GROUP BY txn_date`,
    { accountId, connection: ` ${connection} `, before: `-${DAYS_APART} days`, after: `+${DAYS_APART} days` },
  )
  // Who tells of several days again tells of all that follow. Otherwise a day is told as a whole, or not at all.
  const tellsAgain = days.filter(({ isToldAgain }) => isToldAgain).length > 1
  const retold = new Set(days.filter(({ isLeftOut }) => tellsAgain || !isLeftOut).map(({ day }) => day))
  return (day) => retold.has(day)
}
