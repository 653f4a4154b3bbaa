/** Issuing an invoice, the one step that posts it, and voiding it, which posts the reversal. */
import { now } from '../dates'
import { type Books, transact, update } from '../ledger/books'
import { type LineRequest, postEntry, reverseEntry } from '../ledger/journal'
import { plainMoney } from '../ledger/money'
import { sumByAccount } from '../ledger/posting-lines'
import { costEntriesOf, postCostOfSale, reverseCostOfSale } from '../stockroom/costing'
import { type OtherAccounts, receivablesAccount, taxAccount } from '../trade/accounts'
import { type VoidOptions, voidingOf } from '../trade/voiding'
import { existingInvoice, type InvoiceView } from './invoices'

export interface InvoiceIssueResult {
  entryId: number
  subtotal: number
  tax: number
  total: number
  /** What the goods sold had cost. */
  cost: number
  /** What to know about the stock that was sold, in sentences. */
  stockWarnings: string[]
}

export function issueInvoice(db: Books, id: number, accounts: OtherAccounts = {}): InvoiceIssueResult {
  const invoice = existingInvoice(db, id)
  const { number, status, issue_date, customer_name, totals } = invoice
  if (status === 'issued') throw new Error(`Invoice ${number} is already issued`)
  if (status === 'void') throw new Error(`Invoice ${number} is void`)
  const lines = postingLines(db, invoice, accounts)

  return transact(db, () => {
    const entryId = postEntry(
      db,
      {
        date: issue_date,
        memo: `Invoice ${number}, ${customer_name}`,
        lines,
      },
      { source: 'invoice' },
    )
    update(db, 'invoices', invoice.id, { status: 'issued', entry_id: entryId, issued_at: now() })
    const sold = postCostOfSale(db, {
      invoiceId: invoice.id,
      lines: invoice.lines.map((line) => ({ itemId: line.item_id, qtyMilli: line.qty_milli })),
      date: issue_date,
      number,
    })
    const { subtotal, tax, total } = totals
    return { entryId, subtotal, tax, total, cost: sold.posted ? sold.total : 0, stockWarnings: sold.warnings }
  })
}

function postingLines(db: Books, invoice: InvoiceView, accounts: OtherAccounts): LineRequest[] {
  const { number, customer_name, totals } = invoice
  const classId = invoice.class_id ?? null
  const earned = sumByAccount(
    invoice.lines.map((line) => ({
      accountId: line.revenue_account_id,
      classId: line.class_id ?? classId,
      amountCents: line.amount_cents,
    })),
  )
  return [
    {
      accountId: receivablesAccount(db, accounts).id,
      debit: totals.total,
      memo: `${number} ${customer_name}`,
      classId,
    },
    ...earned
      .filter(({ amountCents }) => amountCents > 0)
      .map(({ accountId, classId, amountCents }) => ({ accountId, credit: amountCents, classId })),
    ...(totals.tax > 0
      ? [{ accountId: taxAccount(db, accounts).id, credit: totals.tax, memo: 'Sales tax', classId }]
      : []),
  ]
}

/** Takes an invoice out of the books. It keeps its number, its lines and the credit that was set against it. */
export function voidInvoice(db: Books, id: number, options: VoidOptions = {}): void {
  const { id: invoiceId, number, status, issue_date, entry_id, totals } = existingInvoice(db, id)
  if (status === 'void') throw new Error(`Invoice ${number} is already void`)
  if (totals.paid > 0) {
    throw new Error(
      `Invoice ${number} has ${plainMoney(totals.paid)} of payments against it. Refund or unapply the payment before voiding.`,
    )
  }
  const voiding = voidingOf(`invoice ${number}`, issue_date, options)

  transact(db, () => {
    if (entry_id !== null) reverseEntry(db, entry_id, voiding)
    for (const costEntryId of costEntriesOf(db, invoiceId)) {
      reverseEntry(db, costEntryId, { date: voiding.date, memo: `Void cost of sales on invoice ${number}` })
    }
    reverseCostOfSale(db, { invoiceId, date: voiding.date })
    update(db, 'invoices', invoiceId, { status: 'void', voided_at: now() })
  })
}
