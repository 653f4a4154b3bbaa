/** The screen of credit notes, both to customers and from vendors. */
import type { Answer } from '../../api'
import { sumOf } from '../../core/ledger/money'
import {
  actions,
  api,
  apiIfMay,
  button,
  card,
  counted,
  empty,
  html,
  inParts,
  list,
  type Markup,
  mayAsk,
  money,
  note,
  opens,
  panel,
  pill,
  screens,
} from '../frame'
import { CREDIT_COLUMNS } from '../trade/credit-view'
import { creditForm } from './credit-form'
import { showCredit } from './credit-view'

const parts = inParts((part) => api('credits:list', part))

screens.credits = async () => {
  const buys = mayAsk('vcredits:list')
  const [open, notes, vendorCredits] = await Promise.all([
    apiIfMay('credits:open'),
    parts.first(),
    buys && actions.vendorCredits(),
  ])
  return {
    buttons: html`${button('Credit from a vendor', opens(actions.vendorCreditForm))}
      ${button('Credit to a customer', opens(creditForm), 'primary')}`,
    body: html`${open && summary(open)} ${panel('Credit notes to customers', listOf(notes))}
      ${vendorCredits && panel('Credit notes from vendors', vendorCredits)}`,
  }
}

const summary = ({ customers, vendors }: Answer<'credits:open'>): Markup => {
  // What was written off is owed to nobody.
  const owed = customers.rows.filter(({ kind }) => kind !== 'writeoff')
  const total = sumOf(owed, ({ totals }) => totals.remaining)
  return html`<div class="cards">
    ${card('Owed back to customers', money(total), `${counted(owed.length, 'credit note')} not yet used`)}
    ${card('Owed back to you', money(vendors.total), `${counted(vendors.count, 'vendor credit')} not yet used`)}
  </div>
  ${
    vendors.count > 0 &&
    mayAsk('vcredits:apply') &&
    note(
      html`<b>${money(vendors.total)} of vendor credit is sitting unused.</b> Set it against one of their open bills before
        you pay them, or you will pay for something they already credited you for.`,
      'warn',
    )
  }`
}

const listOf = (notes: Answer<'credits:list'>): Markup =>
  list<Answer<'credits:list'>[number]>({
    label: 'Credit notes to customers',
    rows: notes,
    more: parts.more,
    columns: [
      { head: 'Number', class: 'mono', cell: (credit) => credit.number },
      { head: 'Customer', cell: (credit) => credit.customer_name },
      { head: 'Date', class: 'mono', cell: (credit) => credit.memo_date },
      {
        head: 'Why',
        class: 'dim',
        cell: ({ kind, reason }) => html`${kind === 'writeoff' && pill('written off')} ${reason}`,
      },
      ...CREDIT_COLUMNS,
    ],
    open: ({ id }) => opens(showCredit, id),
    empty: empty(
      'None yet.',
      'A credit note is how a refund, an overcharge or a return gets off the books properly. Until now the only way was a hand-written journal entry, which reached the accounts without reaching the invoice, so receivables said one thing and the invoice list said another.',
    ),
  })
