/** The page of an invoice, a quote or a credit note. With one layout for all, a quote and its invoice agree. */
import type { Addressee } from '../customers/customers'
import { html, type Markup } from '../html'
import { formatMoney } from '../ledger/money'
import type { Letterhead } from '../printing/letterhead'
import { documentPage, kept, note, signature, type TotalRow } from '../printing/page'
import { checkLength } from '../trade/lines'
import type { CreditMemoView } from './credits/credit-notes'
import type { InvoiceView } from './invoices'
import type { DocumentTotals } from './totals'

/** What every one of these documents prints. */
interface SalesDocument extends Addressee {
  number: string
  tax_rate_bp: number
  memo: string
  lines: PrintedLine[]
  totals: DocumentTotals
}

interface PrintedLine {
  description: string
  qty_milli: number
  unit_price_cents: number
  amount_cents: number
  taxable: boolean | number
}

/** What a quote prints. */
export interface PrintedEstimate extends SalesDocument {
  estimate_date: string
  valid_until: string | null
  terms: string
  derivedStatus: string
}

/** The record that each kind of page is printed from. */
export interface PrintedDocuments {
  invoice: InvoiceView
  estimate: PrintedEstimate
  credit: CreditMemoView
}

/** The parts of the page that differ by kind of document. */
interface Wording {
  word: string
  facts: Markup[]
  partyLabel: string
  stamp: string | null
  /** What follows the total. */
  due: TotalRow[]
  closing: (Markup | null)[]
}

const WORDING: { [Kind in keyof PrintedDocuments]: (document: PrintedDocuments[Kind]) => Wording } = {
  invoice: invoiceWording,
  estimate: estimateWording,
  credit: creditWording,
}

export function renderInvoiceHtml<Kind extends keyof PrintedDocuments>(
  document: PrintedDocuments[Kind],
  letterhead: Letterhead,
  kind: Kind,
): string {
  const { number, customer_name, customer_address, customer_email, lines, totals, memo }: SalesDocument = document
  // Books from elsewhere may hold any number.
  checkLength(lines)
  const { word, facts, partyLabel, stamp, due, closing } = WORDING[kind](document)
  return documentPage({
    title: `${word} ${number}`,
    word,
    letterhead,
    facts: [html`<b>${number}</b>`, ...facts],
    party: { label: partyLabel, name: customer_name, address: customer_address, email: customer_email },
    stamp,
    columns: [
      { head: 'Description', width: 56 },
      { head: 'Qty', figure: true },
      { head: 'Rate', figure: true },
      { head: 'Amount', figure: true },
    ],
    rows: lines.map((line) => [
      // Where only some lines are taxed, the reader sees which.
      totals.tax > 0 && !line.taxable ? html`${line.description} <small>no tax</small>` : line.description,
      String(line.qty_milli / 1000),
      formatMoney(line.unit_price_cents),
      formatMoney(line.amount_cents),
    ]),
    totals: [
      { label: 'Subtotal', amount: formatMoney(totals.subtotal) },
      ...(totals.tax > 0 ? [{ label: taxOn(document), amount: formatMoney(totals.tax) }] : []),
      { label: 'Total', amount: formatMoney(totals.total), weight: 'sum' },
      ...due,
    ],
    closing: [note(memo, 'memo'), ...closing],
    footer: `${word} ${number}`,
  })
}

const taxOn = ({ tax_rate_bp, totals }: SalesDocument): string =>
  `Sales tax ${(tax_rate_bp / 100).toFixed(2)}% on ${formatMoney(totals.taxableBase)}`

const INVOICE_STAMPS: Record<string, string> = { draft: 'DRAFT', void: 'VOID' }

function invoiceWording({ issue_date, due_date, status, credits, totals }: InvoiceView): Wording {
  const { paid, balance, writtenOff } = totals
  const isVoid = status === 'void'
  const isPaid = balance === 0 && !writtenOff
  return {
    word: 'Invoice',
    facts: [html`Issued ${issue_date}`, html`Due <b>${due_date}</b>`],
    partyLabel: 'Bill to',
    stamp: INVOICE_STAMPS[status] ?? null,
    due: [
      ...credits.map((credit) => ({
        label: `Credit ${credit.credit_number}`,
        amount: formatMoney(-credit.amount_cents),
      })),
      ...(paid > 0 ? [{ label: 'Paid', amount: formatMoney(-paid) }] : []),
      isVoid
        ? { label: 'Void', amount: formatMoney(0), weight: 'due' }
        : { label: isPaid ? 'Paid in full' : 'Amount due', amount: formatMoney(balance), weight: 'due' },
    ],
    closing: [],
  }
}

function estimateWording({ estimate_date, valid_until, terms, derivedStatus, totals }: PrintedEstimate): Wording {
  const until = valid_until ? `, and the prices above hold until ${valid_until}` : ''
  return {
    word: 'Estimate',
    facts: [html`Date ${estimate_date}`, ...(valid_until ? [html`Valid until <b>${valid_until}</b>`] : [])],
    partyLabel: 'Prepared for',
    stamp: derivedStatus === 'declined' || derivedStatus === 'expired' ? derivedStatus.toUpperCase() : null,
    due: [{ label: 'Estimate total', amount: formatMoney(totals.total), weight: 'due' }],
    closing: [
      note(terms),
      kept(
        html`<p><b>This is an estimate, not an invoice.</b> Nothing is owed until the work is done and invoiced${until}.</p>`,
        signature(),
      ),
    ],
  }
}

function creditWording({ memo_date, status, kind, reason, totals }: CreditMemoView): Wording {
  return {
    word: 'Credit note',
    facts: [html`Date ${memo_date}`],
    partyLabel: 'Credited to',
    stamp: status === 'void' ? 'VOID' : null,
    due: [{ label: 'Credit total', amount: formatMoney(totals.total), weight: 'due' }],
    closing: [
      html`<p class="text"><b>Why this was credited.</b> ${reason}</p>`,
      html`<p>${
        kind === 'writeoff'
          ? 'This is a write-off of an amount we no longer expect to collect. Nothing is owed by you as a result of it.'
          : 'This credit can be set against an outstanding invoice or refunded. Nothing further is owed on the amount above.'
      }</p>`,
    ],
  }
}
