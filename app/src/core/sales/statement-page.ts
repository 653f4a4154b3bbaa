/** The page of a statement of account: what is open, how late it is, and what the customer is asked to pay. */
import { html } from '../html'
import { formatMoney } from '../ledger/money'
import type { Letterhead } from '../printing/letterhead'
import { type DocumentPage, documentPage, kept, strip } from '../printing/page'
import type { AgingBucket } from '../trade/ageing'
import type { StatementOfAccount } from './statements'

type Listing = Pick<DocumentPage, 'columns' | 'rows' | 'empty'>

const BUCKETS: [label: string, bucket: AgingBucket][] = [
  ['Current', 'current'],
  ['1–30 days', '1-30'],
  ['31–60 days', '31-60'],
  ['61–90 days', '61-90'],
  ['Over 90 days', '90+'],
]

/** The table of a statement: what is open or, with a starting date, what happened since then. */
const openItems = ({ openItems }: StatementOfAccount): Listing => ({
  columns: [
    { head: 'Date' },
    { head: 'Invoice' },
    { head: 'Due' },
    { head: 'Amount', figure: true },
    { head: 'Settled', figure: true },
    { head: 'Outstanding', figure: true },
  ],
  rows: openItems.map(({ date, number, asKnown, due, total, paid, credited, balance }) => [
    date,
    asKnown ?? number,
    due,
    formatMoney(total),
    paid || credited ? formatMoney(paid + credited) : '—',
    formatMoney(balance),
  ]),
  empty: 'Nothing outstanding. Thank you.',
})

const activity = ({ from, opening, rows }: StatementOfAccount): Listing => ({
  columns: [
    { head: 'Date' },
    { head: 'What happened', width: 40 },
    { head: 'Charged', figure: true },
    { head: 'Settled', figure: true },
    { head: 'Balance', figure: true },
  ],
  rows: [
    [from ?? '', 'Brought forward', '', '', formatMoney(opening)],
    ...rows.map((event) => [
      event.date,
      event.kind === 'invoice' ? `Invoice ${event.asKnown ?? event.ref}, due ${event.due}` : event.detail,
      event.charge ? formatMoney(event.charge) : '',
      event.credit ? formatMoney(event.credit) : '',
      formatMoney(event.balance),
    ]),
  ],
  empty: '',
})

export function renderStatementHtml(statement: StatementOfAccount, letterhead: Letterhead): string {
  const { customer, asOf, from, closing, unappliedCredit, amountDue, aging } = statement
  return documentPage({
    title: `Statement ${customer.name} ${asOf}`,
    word: 'Statement',
    letterhead,
    facts: [html`As at <b>${asOf}</b>`, ...(from ? [html`From ${from}`] : [])],
    party: { label: 'Account', ...customer },
    ...(from ? activity(statement) : openItems(statement)),
    totals: [
      { label: 'Total outstanding', amount: formatMoney(closing) },
      ...(unappliedCredit ? [{ label: 'Credit on your account', amount: formatMoney(-unappliedCredit) }] : []),
      { label: 'Amount due', amount: formatMoney(amountDue), weight: 'due' },
    ],
    closing: [
      kept(
        strip(
          BUCKETS.map(([label, bucket]) => ({
            label,
            amount: formatMoney(aging[bucket]),
            alarm: bucket !== 'current' && aging[bucket] !== 0,
          })),
        ),
        html`<p>${closingNote(aging)}</p>`,
      ),
    ],
    footer: `Statement as at ${asOf}`,
  })
}

function closingNote(aging: StatementOfAccount['aging']): string {
  const overdue = aging['1-30'] + aging['31-60'] + aging['61-90'] + aging['90+']
  return overdue
    ? `${formatMoney(overdue)} of this is past its due date. If any of it is in dispute or has already been sent, please let us know and we will put it right.`
    : 'Nothing on this statement is overdue. Thank you.'
}
