/** The sales orders, newest first, with what customers still wait for and what the shelf cannot fill. */
import type { Answer } from '../../api'
import {
  api,
  card,
  counted,
  drawList,
  empty,
  html,
  inParts,
  type Markup,
  money,
  need,
  newPage,
  note,
  onClick,
  pill,
  qty,
  SO_PILL,
  screens,
  today,
} from '../frame'
import { backordersSheet } from './backorders'
import { salesOrderForm } from './order-form'
import { showSalesOrder } from './order-view'
import { promisedDay } from './shortfalls'

type Backorders = Answer<'orders:backorders'>

const list = inParts((part) => api('orders:list', part))

screens.salesorders = async () => {
  const page = newPage()
  const [outstanding, orders, short] = await Promise.all([
    api('orders:outstanding'),
    list.first(),
    api('orders:backorders'),
  ])
  page.draw(
    html`${figures(outstanding, short)} ${shortage(short)}
      <section class="panel" id="salesOrders"></section>
      ${note(
        'An order posts nothing. Committed stock is worked out from the open orders every time this screen is drawn and is written nowhere, because a reservation is not a movement. If it were, the stock on your balance sheet would change because somebody took an order.',
        'plain',
      )}`,
    html`<button class="btn" id="openBackorders">Back orders</button>
      <button class="btn primary" id="newOrder">New order</button>`,
  )
  onClick('#openBackorders, #whoWaits', backordersSheet)
  onClick('#newOrder', salesOrderForm)
  drawList(need('#salesOrders'), {
    label: 'Sales orders',
    rows: orders,
    more: list.more,
    columns: [
      { head: 'Number', class: 'mono', width: '92px', cell: (order) => order.number },
      { head: 'Customer', cell: (order) => order.customer_name },
      { head: 'Their ref', class: 'dim roomy', width: '14%', cell: (order) => order.customer_ref },
      {
        head: 'Promised',
        class: 'mono',
        cell: ({ status, promised_date }) =>
          promisedDay(promised_date, status === 'open' && promised_date !== null && promised_date < today()),
      },
      { head: 'Order value', class: 'n dim roomy', cell: (order) => money(order.subtotal) },
      { head: 'Still owed', class: 'n', cell: (order) => (order.complete ? '—' : money(order.remainingCents)) },
      { head: 'Status', width: '116px', cell: ({ status }) => pill(status, SO_PILL[status]) },
    ],
    open: ({ id }) => showSalesOrder(id),
    empty: empty(
      'No sales orders yet.',
      'An order is what was promised, before it is what was sold. It posts nothing and moves no stock: twelve units committed to a customer stay on the shelf until the invoice is issued. What it gives you is the back-order list, and a record of what you agreed.',
    ),
  })
}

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
      <button class="linky" id="whoWaits">Who is waiting</button>`,
    'warn',
  )
