/** Payments of documents, which two people may be recording at the same time. */
import type { Books } from '../core/ledger/books'
import { plainMoney } from '../core/ledger/money'
import { existingBill } from '../core/purchasing/bills'
import { existingInvoice } from '../core/sales/invoices'
import { confirming } from './engine'

/**
 * Makes an operation that records a payment. A payload that says in `was` which balance the person saw is refused if it
 * is another one now. Otherwise two people could both record the same part payment.
 */
const paying =
  <Reference extends object>(document: string, balanceOf: (db: Books, of: Reference) => number) =>
  <Payload extends Reference, Result>(work: (db: Books, payload: Payload) => Result) =>
    confirming(
      (db, payload: Payload) => ({ balance: balanceOf(db, payload) }),
      ({ balance }) =>
        `What is owed on this ${document} has changed meanwhile, so nothing was recorded. It is ${plainMoney(balance)} now. If your payment is not in that yet, record it again.`,
      work,
    )

export const payingInvoice = paying(
  'invoice',
  (db, { invoiceId }: { invoiceId: number }) => existingInvoice(db, invoiceId).totals.balance,
)
export const payingBill = paying(
  'bill',
  (db, { billId }: { billId: number }) => existingBill(db, billId).totals.balance,
)
