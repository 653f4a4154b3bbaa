/** The lists and views that credit notes to customers and from vendors share. */
import type { CreditUsed, NamedAccount } from '../../core/trade/credits'
import {
  button,
  type Column,
  card,
  type Dialog,
  type Drawable,
  html,
  type Markup,
  money,
  moneyIfAny,
  opens,
  panel,
  pill,
  table,
  tagged,
} from '../frame'
import { DOCUMENT_PILL } from './labels'
import type { Refund } from './taking-back'

type Totals = CreditUsed & { total: number }

/** The last columns of every list of credit notes. */
export const CREDIT_COLUMNS: Column<{ status: string; totals: Totals }>[] = [
  { head: 'Amount', class: 'n', cell: ({ totals }) => money(totals.total) },
  {
    head: 'Left',
    class: 'n',
    cell: ({ totals }) => moneyIfAny(totals.remaining) || html`<span class="dim">—</span>`,
  },
  { head: 'Status', class: 'state', cell: ({ status }) => pill(status, DOCUMENT_PILL[status]) },
]

export const creditFigures = (
  { total, applied, refunded, used, remaining }: Totals,
  { about, documents, left }: { about: string; documents: 'invoices' | 'bills'; left: string },
): Markup => html`<div class="cards">
  ${card('Credit', money(total), about)}
  ${card('Used', money(used), `${money(applied)} on ${documents}, ${money(refunded)} refunded`)}
  ${card('Left on it', money(remaining), left)}
</div>`

const accountOf = ({ account_code, account_name }: NamedAccount): string => `${account_code} ${account_name}`

export const creditLines = (
  lines: (NamedAccount & { description: string; amount_cents: number })[],
  { account, foot }: { account: string; foot: Drawable },
): Markup =>
  panel(
    '',
    table({
      label: 'Lines',
      rows: lines,
      columns: [
        { head: 'Description', cell: (line) => line.description },
        { head: account, class: 'dim', cell: (line) => accountOf(line) },
        { head: 'Amount', class: 'n', cell: (line) => money(line.amount_cents) },
      ],
      foot,
    }),
  )

interface Uses<Application> {
  applications: Application[]
  refunds: (NamedAccount & Refund)[]
}

/** `account` is the heading for the refunds' account, such as "Out of". */
export function creditUses<Application extends { id: number; applied_date: string; amount_cents: number }>(
  { applications, refunds }: Uses<Application>,
  document: { head: string; cell(application: Application): Drawable },
  { account, takeOff, takeBack }: { account: string; takeOff(id: number): Markup; takeBack: Dialog<[refund: Refund]> },
): Markup {
  const setAgainst = table({
    label: 'Set against',
    rows: applications,
    columns: [
      { ...document, class: 'mono' },
      { head: 'On', class: 'mono', cell: (application) => application.applied_date },
      { head: 'Amount', class: 'n', cell: (application) => money(application.amount_cents) },
      { head: '', class: 'acts', cell: ({ id }) => takeOff(id) },
    ],
  })
  const refunded = table({
    label: 'Refunded',
    rows: refunds,
    columns: [
      { head: 'On', class: 'mono', cell: (refund) => refund.refund_date },
      {
        head: account,
        class: 'dim',
        cell: (refund) => tagged(accountOf(refund), refund.voided === 1 && pill('taken back', 'bad')),
      },
      { head: 'Amount', class: 'n', cell: (refund) => money(refund.amount_cents) },
      {
        head: '',
        class: 'acts',
        cell: (refund) => !refund.voided && button('Take back', opens(takeBack, refund), 'sm'),
      },
    ],
  })
  return html`${applications.length > 0 && panel('Set against', setAgainst)}
    ${refunds.length > 0 && panel('Refunded', refunded)}`
}
