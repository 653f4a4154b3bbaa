/** The screen of quotes, the newest first, with totals by their states. */
import type { Answer } from '../../api'
import { newCustomer } from '../customers'
import {
  actions,
  api,
  button,
  card,
  counted,
  empty,
  html,
  inParts,
  list,
  type Markup,
  money,
  note,
  opens,
  panel,
  pill,
  screens,
} from '../frame'
import { estimateForm } from './estimate-form'
import { showEstimate } from './estimate-view'
import { EST_PILL, EST_SAYS } from './labels'

type Summary = Answer<'estimates:summary'>

const parts = inParts((part) => api('estimates:list', part))

async function newEstimate(): Promise<void> {
  const id = await estimateForm()
  if (id) await showEstimate(id)
}
newEstimate.comesTo = 'estimates:create' as const

actions.estimateForm = newEstimate

screens.estimates = async () => {
  const [estimates, summary] = await Promise.all([parts.first(), api('estimates:summary')])
  return {
    buttons: html`${button('New customer', opens(newCustomer))} ${button('New estimate', opens(newEstimate), 'primary')}`,
    body: html`${figures(summary)} ${unanswered(summary)} ${panel('', listOf(estimates))}`,
  }
}

const listOf = (estimates: Answer<'estimates:list'>): Markup =>
  list({
    label: 'Estimates',
    rows: estimates,
    more: parts.more,
    columns: [
      { head: 'Number', class: 'mono', cell: (estimate) => estimate.number },
      { head: 'Customer', cell: (estimate) => estimate.customer_name },
      { head: 'Date', class: 'mono', cell: (estimate) => estimate.estimate_date },
      { head: 'Good until', class: 'mono', cell: (estimate) => estimate.valid_until },
      { head: 'Total', class: 'n', cell: ({ totals }) => money(totals.total) },
      {
        head: 'Status',
        class: 'state',
        cell: ({ derivedStatus }) => pill(EST_SAYS[derivedStatus] ?? derivedStatus, EST_PILL[derivedStatus]),
      },
      {
        head: 'Became',
        class: 'mono',
        cell: (estimate) => estimate.invoice_number ?? estimate.order_number,
        isSpare: true,
      },
    ],
    open: ({ id }) => opens(showEstimate, id),
    empty: empty(
      'No quotes yet.',
      'An estimate is the document a week turns on: it goes out, it comes back, and only then is there an invoice. Nothing here touches the books. A quote is a promise about work not yet done, and recognising revenue on it would be recognising revenue on a maybe.',
    ),
  })

const figures = ({
  outstanding,
  won,
  expired,
  winRateByValue,
  winRateByCount,
}: Summary): Markup => html`<div class="cards">
  ${card('Out for decision', money(outstanding.value), `${counted(outstanding.count, 'quote')} waiting on an answer`)}
  ${card('Won', money(won.value), `${won.count} accepted or invoiced`)}
  ${card(
    'Win rate',
    winRateByValue === null ? '—' : `${winRateByValue}%`,
    `by value${winRateByCount === null ? '' : ` · ${winRateByCount}% by count`}`,
  )}
  ${card('Expired', money(expired.value), `${expired.count} nobody ever answered`)}
</div>`

const unanswered = ({ expired: { count, value } }: Summary): Markup | false =>
  count > 0 &&
  note(
    html`<b>${counted(count, 'quote')} ${count === 1 ? 'has' : 'have'} expired without an answer</b>, worth
      ${money(value)}. A quote nobody turned down is a follow-up, not a loss.`,
    'warn',
  )
