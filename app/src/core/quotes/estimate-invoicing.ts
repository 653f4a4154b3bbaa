/** Turns a quote into an invoice: all of it, only once, and at the quoted prices. */
import { today } from '../dates'
import { dayFrom } from '../input'
import { type Books, transact, update } from '../ledger/books'
import { createInvoice } from '../sales/invoice-writing'
import { refuseBilled, refuseDeclined, refuseOrdered, uninvoicedEstimate } from './estimate-decisions'
import { type EstimateRow, linesAsQuoted } from './estimates'

interface Conversion {
  estimateId: number
  issueDate?: string | null
  /** If left out, it follows from the customer's terms. */
  dueDate?: string | null
  /** Issues the invoice at once, in place of leaving it a draft. */
  issue?: boolean | null
  memo?: string | null
}

export function convertEstimate(db: Books, { estimateId, issueDate, dueDate, issue, memo }: Conversion): number {
  const estimate = uninvoicedEstimate(db, estimateId)
  const { id, number, customer_id, tax_rate_bp } = estimate
  refuseDeclined(estimate)
  refuseBilled(db, estimate)
  refuseOrdered(estimate)
  // Only items with counted stock are named on the invoice, so that issuing it takes them out of stock.
  const lines = linesAsQuoted(db, id, 'i.tracked = 1')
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

const memoFrom = ({ number, memo }: EstimateRow): string => `${memo && `${memo}\n\n`}From estimate ${number}.`
