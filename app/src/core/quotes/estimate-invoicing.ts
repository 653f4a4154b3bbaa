/** Turns a quote into an invoice: all of it, only once, and at the quoted prices. */
import { today } from '../dates'
import { dayFrom } from '../input'
import { type Books, rows, transact, update } from '../ledger/books'
import { createInvoice } from '../sales/invoice-writing'
import type { LineInput } from '../sales/lines'
import { refuseBilled, refuseDeclined, uninvoicedEstimate } from './estimate-decisions'
import type { EstimateLineRow, EstimateRow } from './estimates'

export interface Conversion {
  estimateId: number
  issueDate?: string | null
  /** If left out, it follows from the customer's terms. */
  dueDate?: string | null
  /** Issues the invoice at once, in place of leaving it a draft. */
  issue?: boolean | null
  memo?: string | null
}

export function convertEstimate(db: Books, { estimateId, issueDate, dueDate, issue, memo }: Conversion): number {
  const estimate = uninvoicedEstimate(
    db,
    estimateId,
    (number, invoiceId) => `${number} has already become invoice ${invoiceId}`,
  )
  const { id, number, customer_id, tax_rate_bp } = estimate
  refuseDeclined(estimate)
  refuseBilled(db, estimate)
  const lines = linesToBill(db, id)
  if (!lines.length) throw new Error(`${number} has no lines to bill`)
  const invoiceDate = dayFrom(issueDate ?? today(), 'The invoice date must be YYYY-MM-DD')

  return transact(db, () => {
    const invoiceId = createInvoice(db, {
      customerId: customer_id,
      issueDate: invoiceDate,
      dueDate,
      taxRateBp: tax_rate_bp,
      memo: memo ?? memoFrom(estimate),
      lines,
      issue,
    })
    update(db, 'estimates', id, {
      status: 'converted',
      invoice_id: invoiceId,
      converted_at: invoiceDate,
      decided_at: estimate.decided_at ?? invoiceDate,
    })
    return invoiceId
  })
}

/**
 * The lines as they were quoted. Only items with counted stock are named on the invoice, so that issuing it takes them
 * out of stock.
 */
const linesToBill = (db: Books, estimateId: number): LineInput[] =>
  rows<EstimateLineRow & { revenue_code: string; goods_code: string | null }>(
    db,
    `SELECT l.*, a.code AS revenue_code, i.code AS goods_code
     FROM estimate_lines l JOIN accounts a ON a.id = l.revenue_account_id
       LEFT JOIN items i ON i.id = l.item_id AND i.tracked = 1
     WHERE l.estimate_id = ? ORDER BY l.sort_order, l.id`,
    estimateId,
  ).map((line) => ({
    itemCode: line.goods_code,
    description: line.description,
    qty: line.qty_milli,
    unitPrice: line.unit_price_cents,
    taxable: line.taxable === 1,
    revenueAccountCode: line.revenue_code,
  }))

const memoFrom = ({ number, memo }: EstimateRow): string => `${memo && `${memo}\n\n`}From estimate ${number}.`
