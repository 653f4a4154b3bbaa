/** The screen of sales orders, the newest first, with what is late or not in stock. */
import type { Answer } from '../../api'
import {
  api,
  button,
  card,
  counted,
  empty,
  html,
  inParts,
  linky,
  list,
  type Markup,
  money,
  note,
  opens,
  panel,
  pill,
  qty,
  screens,
  today,
} from '../frame'
import { backordersSheet } from './backorders'
import { SO_PILL } from './labels'
import { salesOrderForm } from './order-form'
import { showSalesOrder } from './order-view'
import { promisedDay } from './shortfalls'

type Backorders = Answer<'orders:backorders'>

const parts = inParts((part) => api('orders:list', part))

screens.salesorders = async () => {
  const [outstanding, orders, short] = await Promise.all([
    api('orders:outstanding'),
    parts.first(),
    api('orders:backorders'),
  ])
  return {
    buttons: html`${button('Back orders', opens(backordersSheet))} ${button('New order', opens(salesOrderForm), 'primary')}`,
    body: html`${figures(outstanding, short)} ${shortage(short)} ${panel('', listOf(orders))}
      ${note(
        'An order posts nothing. Committed stock is worked out from the open orders every time this screen is drawn and is written nowhere, because a reservation is not a movement. If it were, the stock on your balance sheet would change because somebody took an order.',
        'plain',
      )}`,
  }
}

const listOf = (orders: Answer<'orders:list'>): Markup =>
  list({
    label: 'Sales orders',
    rows: orders,
    more: parts.more,
    columns: [
      { head: 'Number', class: 'mono', cell: (order) => order.number },
      { head: 'Customer', cell: (order) => order.customer_name },
      { head: 'Their ref', class: 'dim', cell: (order) => order.customer_ref, isSpare: true },
      {
        head: 'Promised',
        class: 'mono',
        cell: ({ status, promised_date }) =>
          promisedDay(promised_date, status === 'open' && promised_date !== null && promised_date < today()),
      },
      { head: 'Order value', class: 'n dim', cell: (order) => money(order.subtotal), isSpare: true },
      { head: 'Still owed', class: 'n', cell: (order) => (order.complete ? '—' : money(order.remainingCents)) },
      { head: 'Status', class: 'state', cell: ({ status }) => pill(status, SO_PILL[status]) },
    ],
    open: ({ id }) => opens(showSalesOrder, id),
    empty: empty(
      'No sales orders yet.',
      'An order is what was promised, before it is what was sold. It posts nothing and moves no stock: twelve units committed to a customer stay on the shelf until the invoice is issued. What it gives you is the back-order list, and a record of what you agreed.',
    ),
  })

const figures = ({ rows, owedCents, lateCount }: Answer<'orders:outstanding'>, { shortItems }: Backorders): Markup =>
  html`<div class="cards">
    ${card('Still owed', money(owedCents), `across ${counted(rows.length, 'open order')}`)}
    ${card('Past the promise', String(lateCount), lateCount ? 'orders promised before today' : 'nothing is late')}
    ${card(
      'Short on the shelf',
      String(shortItems),
      shortItems ? 'items that cannot be filled today' : 'everything promised is in stock',
    )}
  </div>`

const shortage = ({ items, shortItems }: Backorders): Markup | false =>
  shortItems > 0 &&
  note(
    html`<b>${counted(shortItems, 'item')} cannot be filled from stock.</b>
      ${items.map(({ code, shortMilli }) => `${code} short ${qty(shortMilli)}`).join(', ')}.
      ${linky('Who is waiting', opens(backordersSheet))}`,
    'warn',
  )
