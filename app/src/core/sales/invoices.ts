/** Invoices: written as drafts, read with their money, and listed. Issuing is what puts them into the books. */
import { dayFrom, listFrom, textOf, wordsOf } from '../input'
import { type Books, insert, row, rows, transact } from '../ledger/books'
import { type NumberSeries, nextNumber, takeNumber } from '../ledger/numbering'
import { LAST_DATE, type RowRange, rowRangeOf } from '../ledger/ranges'
import { insertLines } from '../trade/lines'
import { dueDateOf } from '../trade/parties'
import { settledStatus } from '../trade/settling'
import { ADDRESSEE, type Addressee, existingCustomer } from './customers'
import { type DocumentLineRow, type LineInput, readLines, taxRateFrom } from './lines'
import { INVOICE_SUMS, type InvoiceSums, type InvoiceTotals, invoiceTotals, totalsOf } from './totals'

export interface InvoiceRow {
  id: number
  number: string
  customer_id: number
  issue_date: string
  due_date: string
  /** The only stored status: what was paid is worked out on every read. */
  status: 'draft' | 'issued' | 'void'
  tax_rate_bp: number
  memo: string
  entry_id: number | null
  /** Where its page was last saved, relative to the company folder. */
  pdf_path: string | null
  created_at: string
  issued_at: string | null
  voided_at: string | null
  class_id?: number | null
  job_id?: number | null
}

export interface InvoiceLineRow extends DocumentLineRow {
  invoice_id: number
}

export interface PaymentRow {
  id: number
  invoice_id: number
  paid_date: string
  amount_cents: number
  method: string
  reference: string
  /** Where the money was posted to. */
  deposit_account_id: number
  entry_id: number | null
  created_at: string
}

export interface NewInvoice {
  customerId: number
  issueDate: string
  /** The customer's terms decide when nobody says. */
  dueDate?: string | null
  taxRateBp?: number | null
  memo?: string | null
  lines: LineInput[]
}

const NUMBERS: NumberSeries = { name: 'invoice', prefix: '', first: 1001 }

export const nextInvoiceNumber = (db: Books): string => nextNumber(db, NUMBERS)

const BAD_DATE = 'Issue date must be YYYY-MM-DD'

/** Writes a draft under the next number and gives its id. Its lines keep the order they come in. */
export function createInvoice(db: Books, invoice: NewInvoice): number {
  const issueDate = dayFrom(invoice.issueDate, BAD_DATE)
  const given = listFrom(invoice.lines, 'An invoice needs at least one line')
  const customer = existingCustomer(db, invoice.customerId)
  const dueDate = dueDateOf(issueDate, invoice.dueDate, customer, {
    date: BAD_DATE,
    tooEarly: 'An invoice cannot be due before it is issued',
  })
  const taxRateBp = taxRateFrom(invoice.taxRateBp ?? 0)
  const lines = readLines(db, given)

  return transact(db, () => {
    const id = insert(db, 'invoices', {
      number: takeNumber(db, NUMBERS),
      customer_id: customer.id,
      issue_date: issueDate,
      due_date: dueDate,
      tax_rate_bp: taxRateBp,
      memo: textOf(invoice.memo),
    })
    insertLines(db, 'invoice_lines', { invoice_id: id }, lines)
    return id
  })
}

export type DerivedStatus = 'draft' | 'issued' | 'part paid' | 'paid' | 'credited' | 'void'

/** The status people see. */
export const derivedStatus = ({ status, totals }: Pick<InvoiceView, 'status' | 'totals'>): DerivedStatus =>
  status === 'issued' ? (settledStatus(totals) ?? status) : status

export interface InvoiceView extends InvoiceRow, Addressee {
  lines: InvoiceLineRow[]
  payments: PaymentRow[]
  totals: InvoiceTotals
  derivedStatus: DerivedStatus
}

/** An invoice with all that belongs to it, or null. */
export function getInvoice(db: Books, id: number): InvoiceView | null {
  const invoice = row<InvoiceRow & Addressee>(
    db,
    `SELECT i.*, ${ADDRESSEE} FROM invoices i JOIN customers c ON c.id = i.customer_id WHERE i.id = ?`,
    id,
  )
  if (!invoice) return null
  const totals = invoiceTotals(db, invoice.id)
  return {
    ...invoice,
    lines: rows(db, 'SELECT * FROM invoice_lines WHERE invoice_id = ? ORDER BY sort_order, id', invoice.id),
    payments: rows(db, 'SELECT * FROM payments WHERE invoice_id = ? ORDER BY paid_date, id', invoice.id),
    totals,
    derivedStatus: derivedStatus({ status: invoice.status, totals }),
  }
}

export function existingInvoice(db: Books, id: number): InvoiceView {
  const invoice = getInvoice(db, id)
  if (!invoice) throw new Error(`No invoice ${id}`)
  return invoice
}

export interface ListedInvoice
  extends Pick<InvoiceRow, 'id' | 'number' | 'issue_date' | 'due_date' | 'status' | 'pdf_path' | 'customer_id'> {
  customer_name: string
  totals: InvoiceTotals
}

export interface InvoiceListOptions extends RowRange {
  /** Only this customer's invoices. */
  customerId?: number | null
  /** Only the invoices in this state. */
  status?: InvoiceRow['status'] | null
  /** Only the invoices whose number and customer's name hold each of these words. */
  search?: string | null
}

/** Every invoice with its money, newest first. A screen that draws a part at a time asks for just that part. */
export function listInvoices(db: Books, options: InvoiceListOptions = {}): ListedInvoice[] {
  const { customerId, status, search } = options
  // Only a plain comparison is answered by an index.
  const ofCustomer = customerId ? 'customer_id = @customerId' : 'TRUE'
  const inState = status ? 'status = @status' : 'TRUE'
  return rows<ListedInvoice & InvoiceSums>(
    db,
    `SELECT i.id, number, issue_date, due_date, status, pdf_path, customer_id, c.name AS customer_name,
       tax_rate_bp, subtotal, taxable_base, paid, credited
     FROM ${INVOICE_SUMS} i JOIN customers c ON c.id = i.customer_id
     WHERE ${ofCustomer} AND ${inState}
       AND (@words IS NULL OR NOT EXISTS (
         SELECT 1 FROM json_each(@words) WHERE instr(lower_case('invoice ' || number || ' ' || c.name), value) = 0))
     ORDER BY issue_date DESC, i.id DESC LIMIT @limit OFFSET @offset`,
    {
      asOf: LAST_DATE,
      customerId: customerId ?? null,
      status: status || null,
      words: wordsOf(search),
      ...rowRangeOf(options),
    },
  ).map((invoice) => ({
    // Named one by one: on a long list, a rest of the row costs more than the query.
    id: invoice.id,
    number: invoice.number,
    issue_date: invoice.issue_date,
    due_date: invoice.due_date,
    status: invoice.status,
    pdf_path: invoice.pdf_path,
    customer_id: invoice.customer_id,
    customer_name: invoice.customer_name,
    totals: totalsOf(invoice),
  }))
}
