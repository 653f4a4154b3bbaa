/**
 * Finds what each waiting bank row seems to belong to: an entry that already has its money, or something that it pays,
 * such as an invoice.
 */
import { counted } from '../counted'
import { type Books, rows, value } from '../ledger/books'
import { type HeldPayment, listUndeposited } from '../sales/undeposited'
import { IS_FED } from './bank-rows'
import { bookedFor } from './booked'
import { type Counterpart, isNear, type Movement, pairUp } from './counterparts'
import { heldPayments, owedBills, owedCredits, owedInvoices, owedVendorCredits, paidWages } from './expected'
import { slipOf } from './slips'

export interface Belonging extends Pick<Counterpart, 'kind' | 'name' | 'entryId'> {
  /** What the row belongs to: one thing, or several payments that were taken to the bank together. */
  ids: number[]
}

interface WaitingRow extends Movement {
  id: number
  /** The file or the feed that has brought it. */
  source: string
}

/**
 * What the waiting rows belong to, by row id. They are matched all together, since the money of an entry or a document
 * can belong to only one of them.
 */
export function belongings(db: Books): Map<number, Belonging> {
  const waiting = waitingRows(db)
  if (!waiting.length) return new Map()
  const held = listUndeposited(db).rows
  const [received, paid] = [waiting.filter(({ amount }) => amount > 0), waiting.filter(({ amount }) => amount < 0)]
  const found = pairUp(waiting, [
    ...bookedFor(db, waiting),
    ...paidWages(db, waiting),
    ...toldBefore(db, waiting),
    ...heldPayments(held),
    ...owedInvoices(db, received),
    ...owedBills(db, paid),
    ...owedCredits(db, paid),
    ...owedVendorCredits(db, received),
  ])
  const belonging = new Map<number, Belonging>()
  for (const [row, { kind, id, name, entryId }] of found) belonging.set(row.id, { kind, ids: [id], name, entryId })

  const banked = new Set([...found.values()].filter(({ kind }) => kind === 'deposit').map(({ id }) => id))
  for (const row of waiting) {
    if (found.has(row) || row.amount < 0 || row.accountType !== 'asset') continue
    const slip = slipOf(
      held.filter(({ id, paid_date }) => !banked.has(id) && paid_date <= row.date),
      row.amount,
    )
    if (!slip) continue
    belonging.set(row.id, asDeposit(slip))
    for (const { id } of slip) banked.add(id)
  }
  return belonging
}

const asDeposit = (slip: HeldPayment[]): Belonging => ({
  kind: 'deposit',
  ids: slip.map(({ id }) => id),
  name: `${counted(slip.length, 'payment')} that wait to be banked`,
  entryId: null,
})

const waitingRows = (db: Books): WaitingRow[] =>
  rows<Omit<WaitingRow, 'isFed'> & { isFed: 0 | 1 }>(
    db,
    `SELECT r.id, r.account_id AS accountId, a.type AS accountType, r.txn_date AS date, r.description, r.reference,
       r.amount_cents AS amount, ${IS_FED} AS isFed, b.source_name AS source
     FROM bank_rows r JOIN accounts a ON a.id = r.account_id JOIN import_batches b ON b.id = r.batch_id
     WHERE r.status = 'new' ORDER BY r.txn_date, r.id`,
  ).map((row) => ({ ...row, isFed: row.isFed === 1 }))

/**
 * Where an account has both a feed and statement files, each movement comes in twice. So a row may belong to an earlier
 * one that came the other way.
 */
function toldBefore(db: Books, waiting: WaitingRow[]): Counterpart[] {
  if (new Set(waiting.map(({ isFed }) => isFed)).size < 2) return []
  const isAnswered = ({ id }: WaitingRow) => value(db, 'SELECT 1 FROM bank_rows WHERE same_row_id = ?', id) !== null
  return waiting
    .filter((row) => !isAnswered(row))
    .map(({ id, accountId, isFed, date, description, amount, source }) => ({
      kind: 'row',
      id,
      name: `the row of ${date} that came with ${source || 'another file'}`,
      party: description,
      entryId: null,
      amount,
      day: date,
      purse: { left: Math.abs(amount) },
      fits: (later) =>
        later.isFed !== isFed && later.accountId === accountId && (later.id ?? 0) > id && isNear(date, later),
    }))
}
