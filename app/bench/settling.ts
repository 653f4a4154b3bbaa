/** Money that changes hands on the day of the paper: what waits for it is in the everyday trade already. */
import type { Books } from '../src/core/ledger/books'
import { existingBill } from '../src/core/purchasing/bills'
import { payBill } from '../src/core/purchasing/payments'
import { recordPayment } from '../src/core/sales/payments'
import { invoiceTotals } from '../src/core/sales/totals'

export const collect = (db: Books, invoiceId: number, date: string): number =>
  recordPayment(db, { invoiceId, date, amount: invoiceTotals(db, invoiceId).balance })

export const pay = (db: Books, billId: number, date: string): number =>
  payBill(db, { billId, date, amount: existingBill(db, billId).totals.balance })
