/**
 * What is taken off a customer's account: credit notes, which undo a sale, and write-offs of what will never be paid.
 * They are written as drafts, read with their money, and listed. Issuing is what puts them into the books.
 */
import { dayFrom, listFrom, oneOf, textOf } from '../input'
import { pickAccount } from '../ledger/accounts'
import { type Books, insert, row, rows, transact } from '../ledger/books'
import { sumOf } from '../ledger/money'
import { type NumberSeries, nextNumber, takeNumber } from '../ledger/numbering'
import { LAST_DATE, type RowRange, rowRangeOf } from '../ledger/ranges'
import { USUAL } from '../ledger/seed-coa'
import { requireReason } from '../trade/credits'
import { insertLines } from '../trade/lines'
import {
  CREDIT_SUMS,
  type CreditMemoTotals,
  type CreditSums,
  creditMemoTotals,
  creditTotalsOf,
  REMAINING,
} from './credit-totals'
import { ADDRESSEE, type Addressee, existingCustomer } from './customers'
import { type DocumentLineRow, type LineInput, readLines, type SalesLine, taxRateFrom } from './lines'

export const CREDIT_KINDS = ['credit', 'writeoff'] as const
export type CreditKind = (typeof CREDIT_KINDS)[number]

export interface CreditMemoRow {
  id: number
  number: string
  customer_id: number
  memo_date: string
  kind: CreditKind
  status: 'draft' | 'issued' | 'void'
  tax_rate_bp: number
  reason: string
  memo: string
  entry_id: number | null
  /** Where its page was last saved, relative to the company folder. */
  pdf_path: string | null
  created_at: string
  issued_at: string | null
  voided_at: string | null
  class_id?: number | null
}

/** Its account is what the line takes its amount from: revenue, or the expense of a bad debt. */
export interface CreditMemoLineRow extends DocumentLineRow {
  credit_id: number
}

export interface NewCreditMemo {
  customerId: number
  memoDate: string
  kind?: CreditKind | null
  taxRateBp?: number | null
  reason: string
  memo?: string | null
  lines: LineInput[]
}

const NUMBERS: NumberSeries = { name: 'credit', prefix: 'CM', first: 1001 }

export const nextCreditNumber = (db: Books): string => nextNumber(db, NUMBERS)

/** Writes a draft under the next number and gives its id. Its lines keep the order they come in. */
export function createCreditMemo(db: Books, note: NewCreditMemo): number {
  const memoDate = dayFrom(note.memoDate, 'The credit date must be a date, as YYYY-MM-DD')
  const kind = oneOf(note.kind ?? 'credit', CREDIT_KINDS, `Not a kind of credit: ${note.kind}`)
  const given = listFrom(note.lines, 'A credit note needs at least one line')
  const taxRateBp = taxRateOf(note, kind)
  const reason = requireReason(note.reason)
  const customer = existingCustomer(db, note.customerId)
  const lines = kind === 'writeoff' ? writeOffLines(db, given) : creditLines(db, given)

  return transact(db, () => {
    const id = insert(db, 'credit_memos', {
      number: takeNumber(db, NUMBERS),
      customer_id: customer.id,
      memo_date: memoDate,
      kind,
      tax_rate_bp: taxRateBp,
      reason,
      memo: textOf(note.memo),
    })
    insertLines(db, 'credit_memo_lines', { credit_id: id }, lines)
    return id
  })
}

function taxRateOf(note: NewCreditMemo, kind: CreditKind): number {
  const taxRateBp = taxRateFrom(note.taxRateBp ?? 0)
  if (kind === 'writeoff' && taxRateBp !== 0) {
    throw new Error(
      'A write-off does not reverse sales tax. The tax was already remitted; recovering it is a claim on a return rather than an entry in the books. Write the invoice off at its full amount.',
    )
  }
  return taxRateBp
}

/** What was sold once can be credited, also when it is sold no more. */
const creditLines = (db: Books, lines: LineInput[]): SalesLine[] => readLines(db, lines, { archivedItems: true })

/** Whatever a line was sold as, it is now a bad debt. */
function writeOffLines(db: Books, lines: LineInput[]): SalesLine[] {
  const accountOf = ({ revenueAccountCode: code }: LineInput) =>
    pickAccount(db, [...(code == null ? [] : [code]), ...USUAL.badDebts], 'bad debts', 'expense').id
  return readLines(db, lines, { archivedItems: true, accountOf }).map((line) => ({ ...line, taxable: 0 }))
}

export interface CreditMemoView extends CreditMemoRow, Addressee {
  lines: (CreditMemoLineRow & NamedAccount)[]
  applications: CreditApplication[]
  refunds: (CreditRefundRow & NamedAccount)[]
  totals: CreditMemoTotals
}

interface NamedAccount {
  account_code: string
  account_name: string
}

/** Part of a note set against an invoice. */
export interface CreditApplication {
  id: number
  credit_id: number
  invoice_id: number
  invoice_number: string
  applied_date: string
  amount_cents: number
  created_at: string
}

export interface CreditRefundRow {
  id: number
  credit_id: number
  refund_date: string
  amount_cents: number
  method: string
  reference: string
  /** The bank account or card that the money left. */
  from_account_id: number
  entry_id: number | null
  created_at: string
}

/** A note with all that belongs to it, or null. */
export function getCreditMemo(db: Books, id: number): CreditMemoView | null {
  const note = row<CreditMemoRow & Addressee>(
    db,
    `SELECT n.*, ${ADDRESSEE} FROM credit_memos n JOIN customers c ON c.id = n.customer_id WHERE n.id = ?`,
    id,
  )
  if (!note) return null
  return {
    ...note,
    lines: rows(
      db,
      `SELECT l.*, a.code AS account_code, a.name AS account_name
       FROM credit_memo_lines l JOIN accounts a ON a.id = l.revenue_account_id
       WHERE l.credit_id = ? ORDER BY l.sort_order, l.id`,
      note.id,
    ),
    applications: rows(
      db,
      `SELECT p.*, i.number AS invoice_number FROM credit_applications p JOIN invoices i ON i.id = p.invoice_id
       WHERE p.credit_id = ? ORDER BY p.applied_date, p.id`,
      note.id,
    ),
    refunds: rows(
      db,
      `SELECT r.*, a.code AS account_code, a.name AS account_name
       FROM credit_refunds r JOIN accounts a ON a.id = r.from_account_id
       WHERE r.credit_id = ? ORDER BY r.refund_date, r.id`,
      note.id,
    ),
    totals: creditMemoTotals(db, note.id),
  }
}

export function existingCredit(db: Books, id: number): CreditMemoView {
  const note = getCreditMemo(db, id)
  if (!note) throw new Error(`No credit note ${id}`)
  return note
}

export interface ListedCreditMemo extends CreditMemoRow {
  customer_name: string
  totals: CreditMemoTotals
}

export interface CreditListOptions extends RowRange {
  customerId?: number | null
  /** Only the notes that have something left to use. */
  onlyOpen?: boolean | null
}

/** Every note with its money, newest first. A screen that draws a part at a time asks for just that part. */
export function listCreditMemos(db: Books, options: CreditListOptions = {}): ListedCreditMemo[] {
  const { customerId, onlyOpen } = options
  const found = rows<CreditMemoRow & CreditSums & { customer_name: string }>(
    db,
    `SELECT n.*, c.name AS customer_name FROM ${CREDIT_SUMS} n JOIN customers c ON c.id = n.customer_id
     WHERE ${customerId ? 'n.customer_id = @customerId' : 'TRUE'}
       AND ${onlyOpen ? `n.status = 'issued' AND ${REMAINING} > 0` : 'TRUE'}
     ORDER BY n.memo_date DESC, n.id DESC LIMIT @limit OFFSET @offset`,
    { asOf: LAST_DATE, customerId: customerId ?? null, ...rowRangeOf(options) },
  )
  return found.map(({ subtotal, taxable_base, applied, refunded, ...note }) => ({
    ...note,
    totals: creditTotalsOf({ ...note, subtotal, taxable_base, applied, refunded }),
  }))
}

/** What a customer's notes still hold; without a customer, what all of them do. */
export function customerCredit(db: Books, customerId?: number | null) {
  const memos = listCreditMemos(db, { customerId, onlyOpen: true })
  return { count: memos.length, available: sumOf(memos, ({ totals }) => totals.remaining), memos }
}
