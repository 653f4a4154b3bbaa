/** Credit in both directions: what the business owes back to customers, and what vendors owe back to it. */
import type { Answer } from '../../api'
import {
  actions,
  api,
  CREDIT_PILL,
  card,
  counted,
  drawList,
  empty,
  html,
  inParts,
  money,
  moneyIfAny,
  need,
  newPage,
  note,
  onClick,
  pill,
  screens,
} from '../frame'
import { creditForm } from './credit-form'
import { showCredit } from './credit-view'

const list = inParts((part) => api('credits:list', part))

screens.credits = async () => {
  const page = newPage()
  const [open, notes, drawVendorCredits] = await Promise.all([
    api('credits:open'),
    list.first(),
    actions.vendorCredits?.(),
  ])
  page.draw(
    html`${summary(open)}
      <section class="panel"><h3>Credit notes to customers</h3><div id="credits"></div></section>
      ${drawVendorCredits && html`<section class="panel"><h3>Credit notes from vendors</h3><div id="vendorCredits"></div></section>`}`,
    html`${actions.vendorCreditForm && html`<button class="btn" id="newVendorCredit">Credit from a vendor</button>`}
      <button class="btn primary" id="newCredit">Credit to a customer</button>`,
  )
  onClick('#newVendorCredit', () => actions.vendorCreditForm?.())
  onClick('#newCredit', creditForm)
  drawNotes(need('#credits'), notes)
  drawVendorCredits?.(need('#vendorCredits'))
}

const summary = ({ customers, vendors }: Answer<'credits:open'>) => html`<div class="cards">
    ${card('Owed back to customers', money(customers.total), `${counted(customers.count, 'credit note')} not yet used`)}
    ${card('Owed back to you', money(vendors.total), `${counted(vendors.count, 'vendor credit')} not yet used`)}
  </div>
  ${
    vendors.count > 0 &&
    note(
      html`<b>${money(vendors.total)} of vendor credit is sitting unused.</b> Set it against one of their open bills before
        you pay them, or you will pay for something they already credited you for.`,
      'warn',
    )
  }`

function drawNotes(place: HTMLElement, notes: Answer<'credits:list'>): void {
  drawList(place, {
    label: 'Credit notes to customers',
    rows: notes,
    more: list.more,
    columns: [
      { head: 'Number', class: 'mono', width: '92px', cell: (credit) => credit.number },
      { head: 'Customer', cell: (credit) => credit.customer_name },
      { head: 'Date', class: 'mono roomy', cell: (credit) => credit.memo_date },
      {
        head: 'Why',
        class: 'dim',
        cell: ({ kind, reason }) => html`${kind === 'writeoff' && pill('written off')} ${reason}`,
      },
      { head: 'Amount', class: 'n', width: '100px', cell: ({ totals }) => money(totals.total) },
      {
        head: 'Left',
        class: 'n',
        width: '92px',
        cell: ({ totals }) => moneyIfAny(totals.remaining) || html`<span class="dim">—</span>`,
      },
      { head: 'Status', width: '104px', cell: ({ status }) => pill(status, CREDIT_PILL[status]) },
    ],
    open: ({ id }) => showCredit(id),
    empty: empty(
      'None yet.',
      'A credit note is how a refund, an overcharge or a return gets off the books properly. Until now the only way was a hand-written journal entry, which reached the accounts without reaching the invoice, so receivables said one thing and the invoice list said another.',
    ),
  })
}
