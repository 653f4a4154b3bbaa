/** Entering a bill, the one step that posts it, and voiding it, which posts the reversal. */
import { laterOf, today } from '../dates'
import { type Books, change, transact } from '../ledger/books'
import { type LineRequest, postEntry, reverseEntry } from '../ledger/journal'
import { plainMoney } from '../ledger/money'
import { sumByAccount } from '../ledger/posting-lines'
import { receiveFromBill, unreceiveBill } from '../stockroom/receiving'
import { type BillView, getBill } from './bills'
import { payablesAccount } from './payables'

export interface EnteredBill {
  entryId: number
  total: number
  /** How many receipts of stock it made. */
  stockMoves: number
}

export function enterBill(db: Books, id: number, { apCode }: { apCode?: string | null } = {}): EnteredBill {
  const bill = existingBill(db, id)
  const { reference, status, bill_date: date, totals } = bill
  if (status !== 'draft') {
    throw new Error(`Bill ${reference || `#${bill.id}`} is ${status === 'entered' ? 'already entered' : 'void'}`)
  }
  const payables = payablesAccount(db, apCode)
  if (payables.type !== 'liability') {
    throw new Error(`Accounts Payable has to be a liability account, but ${payables.code} is ${payables.type}`)
  }
  if (totals.total <= 0) throw new Error('A bill for zero cannot be entered')

  return transact(db, () => {
    const entryId = postEntry(db, {
      date,
      memo: `Bill ${nameOf(bill)}`,
      source: 'bill',
      lines: postingLines(bill, payables.id),
    })
    change(
      db,
      "UPDATE bills SET status = 'entered', entry_id = ?, entered_at = datetime('now') WHERE id = ?",
      entryId,
      bill.id,
    )
    const { moves } = receiveFromBill(db, { billId: bill.id, date, entryId })
    return { entryId, total: totals.total, stockMoves: moves }
  })
}

/** One debit for each account and class, and what is owed in one piece. */
function postingLines(bill: BillView, payablesId: number): LineRequest[] {
  const billClass = bill.class_id ?? null
  const bought = sumByAccount(
    bill.lines.map((line) => ({
      accountId: line.account_id,
      classId: line.class_id ?? billClass,
      amountCents: line.amount_cents,
    })),
  )
  return [
    ...bought.map(({ accountId, classId, amountCents }) => ({ accountId, debit: amountCents, classId })),
    { accountId: payablesId, credit: bill.totals.total, memo: nameOf(bill), classId: billClass },
  ]
}

export interface VoidOptions {
  date?: string | null
  reason?: string | null
}

/** Takes a bill out of the books and its goods off the shelf. It keeps its lines and the credit set against it. */
export function voidBill(db: Books, id: number, { date, reason }: VoidOptions = {}): true {
  const bill = existingBill(db, id)
  if (bill.status === 'void') throw new Error('That bill is already void')
  if (bill.totals.paid > 0) {
    throw new Error(
      `That bill has ${plainMoney(bill.totals.paid)} of payments against it. Unapply or reverse the payment before voiding.`,
    )
  }
  // A bill dated ahead cannot be taken back before it was there.
  const on = date ?? laterOf(bill.bill_date, today())

  return transact(db, () => {
    if (bill.entry_id !== null) {
      reverseEntry(db, bill.entry_id, { date: on, memo: `Void bill ${nameOf(bill)}${reason ? `: ${reason}` : ''}` })
    }
    unreceiveBill(db, { billId: bill.id, date: on })
    change(db, "UPDATE bills SET status = 'void', voided_at = datetime('now') WHERE id = ?", bill.id)
    return true
  })
}

/** The vendor with the number that the vendor gave the bill. */
export const nameOf = ({ vendor_name, reference }: Pick<BillView, 'vendor_name' | 'reference'>): string =>
  reference ? `${vendor_name} ${reference}` : vendor_name

export function existingBill(db: Books, id: number): BillView {
  const bill = getBill(db, id)
  if (!bill) throw new Error(`No bill ${id}`)
  return bill
}
