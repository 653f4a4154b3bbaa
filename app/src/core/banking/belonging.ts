/**
 * Finds what each waiting bank row seems to belong to: an entry that already has its money, or something that it pays,
 * such as an invoice.
 */
import { counted } from '../counted'
import type { Books } from '../ledger/books'
import { type HeldPayment, listUndeposited } from '../sales/undeposited'
import { bookedFor } from './booked'
import { type Counterpart, pairUp } from './counterparts'
import { heldPayments, owedBills, owedCredits, owedInvoices, owedVendorCredits, paidWages } from './expected'
import { slipOf } from './slips'
import { type ToldRow, toldTwice, waitingRows } from './told-twice'

export interface Belonging extends Pick<Counterpart, 'kind' | 'name' | 'entryId'> {
  /** What the row belongs to: one thing, or several payments that were taken to the bank together. */
  ids: number[]
}

/**
 * What the waiting rows belong to, by row id. They are matched all together, since the money of an entry or a document
 * can belong to only one of them.
 */
export function belongings(db: Books): Map<number, Belonging> {
  const belonging = new Map<number, Belonging>()
  const all = waitingRows(db)
  if (!all.length) return belonging
  // This comes first: otherwise the second row of a payment would be taken for that of another invoice.
  const twice = toldTwice(db, all)
  for (const [later, earlier] of twice) belonging.set(later.id, asSameAs(earlier))

  const waiting = all.filter((row) => !twice.has(row))
  const held = listUndeposited(db).rows
  const [received, paid] = [waiting.filter(({ amount }) => amount > 0), waiting.filter(({ amount }) => amount < 0)]
  const found = pairUp(waiting, [
    ...bookedFor(db, waiting),
    ...paidWages(db, waiting),
    ...heldPayments(held),
    ...owedInvoices(db, received),
    ...owedBills(db, paid),
    ...owedCredits(db, paid),
    ...owedVendorCredits(db, received),
  ])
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

const asSameAs = ({ id, date, source }: ToldRow): Belonging => ({
  kind: 'row',
  ids: [id],
  name: `the row of ${date} that came with ${source || 'another file'}`,
  entryId: null,
})

const asDeposit = (slip: HeldPayment[]): Belonging => ({
  kind: 'deposit',
  ids: slip.map(({ id }) => id),
  name: `${counted(slip.length, 'payment')} that wait to be banked`,
  entryId: null,
})
