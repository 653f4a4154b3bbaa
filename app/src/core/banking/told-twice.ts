/**
 * Finds the movements that came in twice. Where an account has both a feed and statement files, each of them tells of
 * every movement.
 */
import { addDays } from '../dates'
import { type Books, type NamedValues, rows } from '../ledger/books'
import { IS_FED } from './bank-rows'
import { type Counterpart, DAYS_APART, isNear, type Movement, pairUp } from './counterparts'

export interface ToldRow extends Movement {
  id: number
  /** The file or the feed that has brought it. */
  source: string
  isWaiting: boolean
  /** Whether a person has said already which other row tells of the same movement. */
  isAnswered: boolean
}

/** The rows that wait for a person, the earliest first. */
export const waitingRows = (db: Books): ToldRow[] => toldRows(db, "r.status = 'new'")

const toldRows = (db: Books, which: string, values: NamedValues = {}): ToldRow[] =>
  rows<ToldRow & Record<'isFed' | 'isWaiting' | 'isAnswered', unknown>>(
    db,
    `SELECT r.id, r.account_id AS accountId, a.type AS accountType, r.txn_date AS date, r.description, r.reference,
       r.amount_cents AS amount, ${IS_FED} AS isFed, b.source_name AS source, r.status = 'new' AS isWaiting,
       r.same_row_id IS NOT NULL OR EXISTS (SELECT 1 FROM bank_rows WHERE same_row_id = r.id) AS isAnswered
     FROM bank_rows r JOIN accounts a ON a.id = r.account_id JOIN import_batches b ON b.id = r.batch_id
     WHERE ${which} ORDER BY r.txn_date, r.id`,
    values,
  ).map((row) => ({
    ...row,
    isFed: Boolean(row.isFed),
    isWaiting: Boolean(row.isWaiting),
    isAnswered: Boolean(row.isAnswered),
  }))

/**
 * The later rows of movements that came in twice, each with the earlier one. Both wait. Rows that were dealt with are
 * paired as well: a coffee that was posted on Monday answers for Monday's row, and not for Tuesday's.
 */
export function toldTwice(db: Books, waiting: ToldRow[]): Map<ToldRow, ToldRow> {
  const twice = new Map<ToldRow, ToldRow>()
  if (new Set(waiting.map(({ isFed }) => isFed)).size < 2) return twice
  const open = [...waiting, ...dealtWithNear(db, waiting)].filter(({ isAnswered }) => !isAnswered)
  const pairs = pairUp(
    open.filter(({ isFed }) => !isFed),
    open.filter(({ isFed }) => isFed).map(asCounterpart),
  )
  for (const [filed, { row: fed }] of pairs) {
    const [earlier, later] = filed.id < fed.id ? [filed, fed] : [fed, filed]
    if (earlier.isWaiting && later.isWaiting) twice.set(later, earlier)
  }
  return twice
}

const dealtWithNear = (db: Books, waiting: ToldRow[]): ToldRow[] => {
  const [first = '', last = ''] = [waiting[0]?.date, waiting.at(-1)?.date]
  return toldRows(
    db,
    `r.status IN ('posted', 'ignored') AND r.txn_date BETWEEN @first AND @last
       AND r.amount_cents IN (SELECT value FROM json_each(@amounts))`,
    {
      first: addDays(first, -DAYS_APART) ?? first,
      last: addDays(last, DAYS_APART) ?? last,
      amounts: JSON.stringify([...new Set(waiting.map(({ amount }) => amount))]),
    },
  )
}

const asCounterpart = (row: ToldRow): Counterpart & { row: ToldRow } => ({
  row,
  kind: 'row',
  id: row.id,
  name: row.description,
  party: row.description,
  entryId: null,
  amount: row.amount,
  day: row.date,
  purse: { left: Math.abs(row.amount) },
  fits: (other) => other.accountId === row.accountId && isNear(row.date, other),
})
