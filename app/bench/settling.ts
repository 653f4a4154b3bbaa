/** Pays invoices and bills on the same day. The unpaid ones come from the everyday trade in company.ts. */
import type { Books } from '../src/core/ledger/books'
import { existingBill } from '../src/core/purchasing/bills'
import { payBill } from '../src/core/purchasing/payments'
import { recordPayment } from '../src/core/sales/payments'
import { invoiceTotals } from '../src/core/sales/totals'

export const collect = (db: Books, invoiceId: number, date: string): number =>
  recordPayment(db, { invoiceId, date, amount: invoiceTotals(db, invoiceId).balance })

export const pay = (db: Books, billId: number, date: string): number =>
  payBill(db, { billId, date, amount: existingBill(db, billId).totals.balance })
