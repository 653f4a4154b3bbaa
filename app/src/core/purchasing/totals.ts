/** The money of bills. None of it is stored: it is summed anew from the lines, the payments and the credit. */
import { type Books, row } from '../ledger/books'
import { LAST_DATE } from '../ledger/ranges'
import { isApplied } from '../trade/credits'
import { type Payable, perhapsUnpaid } from '../trade/perhaps-unpaid'
import type { Settlement } from '../trade/settling'
import { stoodOn } from '../trade/voiding'

export type BillTotals = Settlement

/** The columns that `BILL_SUMS` adds to those of the bill. */
export interface BillSums {
  total: number
  paid: number
  credited: number
}

/**
 * The bills with their sums, for queries to select from. Payments and credit after @asOf don't count, while payments
 * that were voided after it do.
 */
export const BILL_SUMS = `(
  SELECT bills.*,
    (SELECT IFNULL(SUM(amount_cents), 0) FROM bill_lines WHERE bill_id = bills.id) AS total,
    (SELECT IFNULL(SUM(amount_cents), 0) FROM bill_payments p
     WHERE bill_id = bills.id AND paid_date <= @asOf AND ${stoodOn('p', 'voided = 0')}) AS paid,
    (SELECT IFNULL(SUM(amount_cents), 0) FROM vendor_credit_applications
     WHERE bill_id = bills.id AND ${isApplied()}) AS credited
  FROM bills)`

/** The ids of the bills that money may not have settled at @asOf, in SQL. Drafts and void ones are among them. */
export const perhapsUnpaidBills = (db: Books): string => perhapsUnpaid(db, PAYABLE)

const PAYABLE: Payable = {
  documents: 'bills',
  unpaid: `
    SELECT bill_id FROM (
      SELECT bill_id, amount_cents FROM bill_lines
      UNION ALL SELECT bill_id, -amount_cents FROM bill_payments WHERE voided = 0 ORDER BY bill_id)
    GROUP BY bill_id HAVING SUM(amount_cents) > 0`,
  unsettledBy: [
    ['INSERT ON bill_lines', 'NEW.bill_id'],
    ['UPDATE OF amount_cents ON bill_lines', 'NEW.bill_id'],
    ['UPDATE ON bill_payments', 'OLD.bill_id'],
    ['DELETE ON bill_payments', 'OLD.bill_id'],
  ],
  paidLater: 'SELECT bill_id FROM bill_payments WHERE paid_date > @asOf',
}

/** The totals of a bill; all 0 for one that does not exist. */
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
