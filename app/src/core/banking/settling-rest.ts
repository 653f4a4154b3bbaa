/**
 * Settles what money leaves owed on an invoice or a bill, where no more will come: by a discount, by an open credit note, or by
 * what was paid ahead.
 */
import { checkMayAlso } from '../access/users'
import type { Books } from '../ledger/books'
import { accountFor } from '../ledger/own-accounts'
import { existingBill } from '../purchasing/bills'
import { letOffBill } from '../purchasing/credits/discounts'
import { applyVendorCredit } from '../purchasing/credits/vendor-credit-using'
import { listVendorCredits } from '../purchasing/credits/vendor-credits'
import { customerCredit } from '../sales/credits/credit-notes'
import { applyCredit } from '../sales/credits/credit-using'
import { letOffInvoice } from '../sales/credits/discounts'
import { existingInvoice } from '../sales/invoices'
import { recordPayment } from '../sales/payments'
import { heldAhead, isHeldFor } from './held-ahead'
import type { Counterpart } from './matching/counterparts'
import { isNear } from './matching/kept-back'
import type { Movement } from './matching/movements'
import { isLessDiscount } from './matching/ways'

/** An open credit note, what somebody has paid ahead, or a discount, for which a credit note is written. */
export type RestBy = { creditId: number } | { ahead: string } | 'discount'

/** What the books have that can settle the rest of a document. */
export interface Settling {
  by: RestBy
  name: string
  amount: number
}

/** Makes the function that finds what has at least as much left as a document lacks once a row has paid it. */
export function settlersIn(db: Books): (document: Counterpart, row: Movement) => Settling[] {
  let held: ReturnType<typeof heldAhead> | undefined
  const ofBooks = (document: Counterpart): Settling[] => {
    const { kind, id } = document
    if (kind === 'bill') {
      const open = listVendorCredits(db, { vendorId: existingBill(db, id).vendor_id, onlyOpen: true })
      return open.map(({ id: creditId, reference, credit_date, totals: { remaining: amount } }) => {
        return { by: { creditId }, name: `credit note ${reference || `of ${credit_date}`}`, amount }
      })
    }
    if (kind !== 'invoice') return []
    held ??= heldAhead(db)
    const { memos } = customerCredit(db, existingInvoice(db, id).customer_id)
    return [
      ...memos.map(({ id: creditId, number, totals: { remaining: amount } }) => {
        return { by: { creditId }, name: `credit note ${number}`, amount }
      }),
      ...held
        .filter((each) => isHeldFor(document, each))
        .map(({ description: ahead, amount }) => ({ by: { ahead }, name: `what was paid ahead (${ahead})`, amount })),
    ]
  }
  return (document, row) => {
    const rest = Math.abs(document.amount) - Math.abs(row.amount)
    if (rest <= 0) return []
    const found = ofBooks(document).filter(({ amount }) => amount >= rest)
    return isLetOff(document.amount, row) ? [...found, { by: 'discount', name: 'a discount', amount: rest }] : found
  }
}

/** Whether the bank says so, or the sum does: a fee is mostly a round one, and 2% of an invoice seldom is. */
function isLetOff(owed: number, row: Movement): boolean {
  const rest = Math.abs(owed - row.amount)
  const isShare = (100 * rest) % owed === 0 && rest % 100 !== 0
  return isNear(owed, row) && (isShare || isLessDiscount(row.description))
}

interface Rest {
  kind: 'invoice' | 'bill'
  id: number
  by: RestBy
  date: string
  /** What the bank has said. */
  reference: string
}

export function settleOwed(db: Books, { kind, id, by, date, reference }: Rest): void {
  const isInvoice = kind === 'invoice'
  const amount = (isInvoice ? existingInvoice(db, id) : existingBill(db, id)).totals.balance
  if (amount <= 0) return
  if (by instanceof Object && 'ahead' in by) {
    checkMayAlso(db, 'invoices:payment', 'records a payment')
    const { code: depositAccountCode } = accountFor(db, 'customerDeposits')
    recordPayment(db, { invoiceId: id, amount, date, depositAccountCode }, by.ahead)
    return
  }
  checkMayAlso(db, isInvoice ? 'credits:create' : 'vcredits:create', 'writes a credit note')
  const off = { id, amount, date, reason: `Discount: ${reference}` }
  if (isInvoice) {
    applyCredit(db, { creditId: by === 'discount' ? letOffInvoice(db, off) : by.creditId, invoiceId: id, amount, date })
  } else {
    applyVendorCredit(db, { creditId: by === 'discount' ? letOffBill(db, off) : by.creditId, billId: id, amount, date })
  }
}

/**
 * SQL for whether an entry, given by its id, may have settled the rest of what a row `r` has paid: it has credited or paid for the
 * same customer or vendor.
 */
export const settlesRest = (r: string, entryId: string): string => `(
  EXISTS (
    SELECT 1 FROM matched_entries own JOIN payments p ON p.entry_id = own.entry_id JOIN invoices i ON i.id = p.invoice_id
    WHERE own.row_id = ${r}.id AND own.entry_id <> ${entryId} AND customer_id IN (
      SELECT customer_id FROM credit_memos WHERE entry_id = ${entryId}
      UNION ALL SELECT customer_id FROM payments JOIN invoices ON invoices.id = invoice_id WHERE payments.entry_id = ${entryId}))
  OR EXISTS (
    SELECT 1 FROM matched_entries own JOIN bill_payments p ON p.entry_id = own.entry_id JOIN bills b ON b.id = p.bill_id
    WHERE own.row_id = ${r}.id AND vendor_id IN (SELECT vendor_id FROM vendor_credits WHERE entry_id = ${entryId})))`
