/** A bill's money. Nothing of it is stored: every read sums the lines, the payments and the credit set against it. */
import { type Books, row } from '../ledger/books'
import { LAST_DATE } from '../ledger/ranges'
import type { Settlement } from '../trade/settling'

export type BillTotals = Settlement

/** What `BILL_SUMS` gives, beside the bill's own columns. */
export interface BillSums {
  total: number
  paid: number
  credited: number
}

/** The bills with their sums, for a query to select from; payments and credit count through @asOf. */
export const BILL_SUMS = `(
  SELECT bills.*,
    (SELECT COALESCE(SUM(amount_cents), 0) FROM bill_lines WHERE bill_id = bills.id) AS total,
    (SELECT COALESCE(SUM(amount_cents), 0) FROM bill_payments
     WHERE bill_id = bills.id AND voided = 0 AND paid_date <= @asOf) AS paid,
    (SELECT COALESCE(SUM(amount_cents), 0) FROM vendor_credit_applications
     WHERE bill_id = bills.id AND applied_date <= @asOf) AS credited
  FROM bills)`

/** A bill that does not exist has no money. */
export const billTotals = (db: Books, id: number): BillTotals =>
  billTotalsOf(
    row<BillSums>(db, `SELECT total, paid, credited FROM ${BILL_SUMS} WHERE id = @id`, { id, asOf: LAST_DATE }) ?? {
      total: 0,
      paid: 0,
      credited: 0,
    },
  )

export const billTotalsOf = ({ total, paid, credited }: BillSums): BillTotals => ({
  total,
  paid,
  credited,
  settled: paid + credited,
  balance: total - paid - credited,
})
