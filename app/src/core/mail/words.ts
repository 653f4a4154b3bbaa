/** Writes the texts of the mails that invoices and quotes are sent with. */
import { html } from '../html'
import { formatAccounting } from '../ledger/money'
import type { EstimateView } from '../quotes/estimates'
import type { InvoiceView } from '../sales/invoices'
import type { Letter } from './message'

export type Words = Required<Pick<Letter, 'subject' | 'text' | 'html'>>

interface Fact {
  label: string
  value: string
  /** What follows the value in the plain text. */
  more?: string
}

interface Document {
  /** "Invoice" or "Quote". */
  kind: string
  number: string
  facts: Fact[]
  /** The page on which the reader can pay. */
  payUrl?: string | null
  closing: string
}

/** The mail for an invoice. `who` is the name of the business, or ''. */
export const invoiceMessage = (invoice: InvoiceView, who: string, payUrl?: string | null): Words => {
  const { balance, total } = invoice.totals
  return wordsOf(who, {
    kind: 'Invoice',
    number: invoice.number,
    facts: [
      {
        label: 'Amount',
        value: formatAccounting(balance),
        more: balance === total ? '' : ` of ${formatAccounting(total)}`,
      },
      { label: 'Due', value: invoice.due_date },
    ],
    payUrl,
    closing: 'Any questions, just reply to this message.',
  })
}

export const quoteMessage = (estimate: EstimateView, who: string): Words =>
  wordsOf(who, {
    kind: 'Quote',
    number: estimate.number,
    facts: [
      { label: 'Total', value: formatAccounting(estimate.totals.total) },
      { label: 'Valid until', value: estimate.valid_until ?? '' },
    ],
    closing: 'If anything needs changing, just reply and say so.',
  })

function wordsOf(who: string, { kind, number, facts: all, payUrl, closing }: Document): Words {
  const word = kind.toLowerCase()
  const facts = all.filter(({ value }) => value)
  const from = who && ` from ${who}`
  const attached = `The ${word} is attached as a PDF.`
  const paragraphs = [
    `${kind} ${number}${from}.`,
    facts.map(({ label, value, more = '' }) => `${label}: ${value}${more}`).join('\n'),
    attached,
    ...(payUrl ? [`To pay online: ${payUrl}`] : []),
    closing,
  ]
  const page = html`<div style="font: 15px/1.5 system-ui, 'Segoe UI', Roboto, Arial, sans-serif; color: #1c2330">
<p>${kind} <b>${number}</b>${from}.</p>
<table cellpadding="0" cellspacing="0" style="font: inherit">${facts.map(
    ({ label, value }) =>
      html`<tr><td style="padding: 2px 24px 2px 0; color: #667085">${label}</td><td><b>${value}</b></td></tr>`,
  )}</table>
<p>${attached}</p>
${payUrl && html`<p><a href="${payUrl}" style="${BUTTON}">Pay this invoice</a></p>`}
<p style="color: #667085">${closing}</p>
</div>`
  return { subject: `${who && `${who}: `}${word} ${number}`, text: paragraphs.join('\n\n'), html: page.text }
}

const BUTTON =
  'display: inline-block; padding: 10px 18px; border-radius: 8px; background: #2a4a8f; color: #ffffff; text-decoration: none'
