/** The money of credit notes. None of it is stored: it is summed anew from the lines and from the credit used. */
import { type Books, row, value } from '../../ledger/books'
import { LAST_DATE } from '../../ledger/ranges'
import type { SettledDocument } from '../../trade/corrected-money'
import { type CreditUsed, creditUsed, isApplied } from '../../trade/credits'
import { stoodOn } from '../../trade/voiding'
import { type DocumentTotals, documentTotals, type LineSums, TAX } from '../totals'

export type CreditMemoTotals = DocumentTotals & CreditUsed

/** The columns of `CREDIT_SUMS` that a note's totals are worked out from. */
export interface CreditSums extends LineSums {
  status: string
  applied: number
  refunded: number
}

/**
 * The credit notes with their sums, for queries to select from. Credit used after @asOf does not count, while refunds
 * that were voided after it do.
 */
export const CREDIT_SUMS = `(
  SELECT credit_memos.*,
    (SELECT IFNULL(SUM(amount_cents), 0) FROM credit_memo_lines WHERE credit_id = credit_memos.id) AS subtotal,
    (SELECT IFNULL(SUM(amount_cents), 0) FROM credit_memo_lines WHERE credit_id = credit_memos.id AND taxable = 1)
      AS taxable_base,
    (SELECT IFNULL(SUM(amount_cents), 0) FROM credit_applications
     WHERE credit_id = credit_memos.id AND ${isApplied()}) AS applied,
    (SELECT IFNULL(SUM(amount_cents), 0) FROM credit_refunds r
     WHERE credit_id = credit_memos.id AND refund_date <= @asOf AND ${stoodOn('r', 'voided = 0')}) AS refunded
  FROM credit_memos)`

/** The unused credit of an issued note, in SQL. */
export const REMAINING = `(subtotal + ${TAX} - applied - refunded)`

export function creditMemoTotals(db: Books, id: number): CreditMemoTotals {
  const sums = row<CreditSums>(db, `SELECT * FROM ${CREDIT_SUMS} WHERE id = @id`, {
    id,
    asOf: LAST_DATE,
  })
  if (!sums) throw new Error(`No credit note ${id}`)
  return creditTotalsOf(sums)
}

/** A credit note as its refunds see it. */
export const creditRefunded = (db: Books, id: number): SettledDocument => ({
  name: `credit note ${value(db, 'SELECT number FROM credit_memos WHERE id = ?', id)}`,
  left: creditMemoTotals(db, id).remaining,
})

export function creditTotalsOf(sums: CreditSums): CreditMemoTotals {
  const totals = documentTotals(sums)
  return { ...totals, ...creditUsed(totals.total, sums, sums.status === 'issued') }
}
