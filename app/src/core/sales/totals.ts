/** The money of invoices. None of it is stored: it is summed anew from the lines, the payments and the credit. */
import { type Books, row, value } from '../ledger/books'
import { taxAmount } from '../ledger/money'
import { LAST_DATE } from '../ledger/ranges'
import type { SettledDocument } from '../trade/corrected-money'
import { isApplied } from '../trade/credits'
import { type Payable, perhapsUnpaid } from '../trade/perhaps-unpaid'
import type { Settlement } from '../trade/settling'
import { stoodOn } from '../trade/voiding'

/** What the lines of a document come to. */
export interface DocumentTotals {
  subtotal: number
  taxableBase: number
  tax: number
  total: number
}

export type InvoiceTotals = DocumentTotals & Settlement

/** A document's tax rate, and its lines summed. */
export interface LineSums {
  tax_rate_bp: number
  subtotal: number
  taxable_base: number
}

/** The columns that `INVOICE_SUMS` adds to those of the invoice. */
export interface InvoiceSums extends LineSums {
  paid: number
  credited: number
  /** The part of `credited` that was written off. Queries that don't show how an invoice was settled leave it out. */
  written_off?: number
}

/**
 * `taxAmount` in SQL, for amounts of 0 or more. The cast keeps the result a whole number even where the rate is a
 * mistake, such as a scanned barcode, and the product is too large for an integer. Without it, no list could show that
 * invoice.
 */
const taxOn = (taxableBase: string): string => `CAST((${taxableBase} * tax_rate_bp + 5000) / 10000 AS INTEGER)`

export const TAX = taxOn('taxable_base')

/** The total of some lines with tax. */
const WITH_TAX = `(SUM(amount_cents) + ${taxOn('SUM(amount_cents * taxable)')})`

/** The total of an invoice with tax, in SQL that needs its `id` and `tax_rate_bp`. */
const TOTAL = `(SELECT ${WITH_TAX} FROM invoice_lines WHERE invoice_id = invoices.id)`

/** What was paid on an invoice by @asOf. Payments that were voided later count. */
const PAID = `(
  SELECT IFNULL(SUM(amount_cents), 0) FROM payments p
  WHERE invoice_id = invoices.id AND paid_date <= @asOf AND ${stoodOn('p', 'voided = 0')})`

/**
 * The invoices with their sums, for queries to select from. Payments and credit after @asOf don't count, while payments
 * that were voided after it do. Each sum is one look-up in an index, made only where the query uses it: quicker than
 * grouping whole tables, even for all invoices.
 */
export const INVOICE_SUMS = `(
  SELECT invoices.*,
    (SELECT IFNULL(SUM(amount_cents), 0) FROM invoice_lines WHERE invoice_id = invoices.id) AS subtotal,
    (SELECT IFNULL(SUM(amount_cents), 0) FROM invoice_lines WHERE invoice_id = invoices.id AND taxable = 1)
      AS taxable_base,
    ${TOTAL} AS total,
    ${PAID} AS paid,
    (SELECT IFNULL(SUM(amount_cents), 0) FROM credit_applications
     WHERE invoice_id = invoices.id AND ${isApplied()}) AS credited,
    (SELECT IFNULL(SUM(a.amount_cents), 0) FROM credit_applications a JOIN credit_memos n ON n.id = a.credit_id
     WHERE a.invoice_id = invoices.id AND ${isApplied()} AND n.kind = 'writeoff') AS written_off
  FROM invoices)`

/** The ids of the invoices that money may not have settled at @asOf, in SQL. Drafts and void ones are among them. */
export const perhapsUnpaidInvoices = (db: Books): string => perhapsUnpaid(db, PAYABLE)

const PAYABLE: Payable = {
  documents: 'invoices',
  unpaid: `
    SELECT invoice_id FROM invoice_lines CROSS JOIN invoices ON invoices.id = invoice_id
    GROUP BY invoice_id HAVING ${WITH_TAX} > (
      SELECT IFNULL(SUM(amount_cents), 0) FROM payments WHERE invoice_id = invoices.id AND voided = 0)`,
  unsettledBy: [
    ['INSERT ON invoice_lines', 'NEW.invoice_id'],
    ['UPDATE OF amount_cents, taxable ON invoice_lines', 'NEW.invoice_id'],
    ['UPDATE OF tax_rate_bp ON invoices', 'NEW.id'],
    ['UPDATE ON payments', 'OLD.invoice_id'],
    ['DELETE ON payments', 'OLD.invoice_id'],
  ],
  paidLater: 'SELECT invoice_id FROM payments WHERE paid_date > @asOf',
}

/**
 * The ids of invoices that no longer charge anybody for work: void ones, and those fully undone by credit notes.
 * Written-off invoices are not among them, since their work was charged.
 */
export const TAKEN_BACK = `(
  SELECT id FROM invoices WHERE status = 'void'
  UNION ALL
  SELECT id FROM invoices
  WHERE id IN (SELECT invoice_id FROM credit_applications WHERE taken_off_on IS NULL) AND ${TOTAL} <= (
    SELECT SUM(amount_cents) FROM credit_applications a JOIN credit_memos n ON n.id = a.credit_id AND n.kind = 'credit'
    WHERE a.invoice_id = invoices.id AND taken_off_on IS NULL))`

export function invoiceTotals(db: Books, id: number): InvoiceTotals {
  const sums = row<InvoiceSums>(db, `SELECT * FROM ${INVOICE_SUMS} WHERE id = @id`, { id, asOf: LAST_DATE })
  if (!sums) throw new Error(`No invoice ${id}`)
  return totalsOf(sums)
}

/** An invoice as its payments see it. */
export const invoicePaid = (db: Books, id: number): SettledDocument => ({
  name: `invoice ${value(db, 'SELECT number FROM invoices WHERE id = ?', id)}`,
  left: value(db, "SELECT 1 FROM invoices WHERE id = ? AND status = 'issued'", id) ? invoiceTotals(db, id).balance : 0,
})

export function totalsOf(sums: InvoiceSums): InvoiceTotals {
  const { paid, credited, written_off: writtenOff = 0 } = sums
  const { subtotal, taxableBase, tax, total } = documentTotals(sums)
  const settled = paid + credited
  return { subtotal, taxableBase, tax, total, paid, credited, writtenOff, settled, balance: total - settled }
}

export function documentTotals({ subtotal, taxable_base, tax_rate_bp }: LineSums): DocumentTotals {
  const tax = taxAmount(taxable_base, tax_rate_bp)
  return { subtotal, taxableBase: taxable_base, tax, total: subtotal + tax }
}
