/** The screen of purchase orders, the newest first. */
import type { Answer } from '../../api'
import {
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
  opens,
  panel,
  pill,
  screens,
} from '../frame'
import { PO_PILL, PO_SAYS } from './labels'
import { newOrderForm } from './order-form'
import { showOrder } from './order-view'

const parts = inParts((part) => api('po:list', part))

screens.orders = async () => {
  const [orders, summary] = await Promise.all([parts.first(), api('po:summary')])
  return {
    buttons: button('New order', opens(newOrderForm), 'primary'),
    body: html`<div class="cards">
        ${card('On order', money(summary.onOrder), `${counted(summary.open, 'order')} still open`)}
        ${card('Orders', String(summary.orders), 'all time')}
      </div>
      ${panel('', listOf(orders))}`,
  }
}

const listOf = (orders: Answer<'po:list'>): Markup =>
  list({
    label: 'Purchase orders',
    rows: orders,
    more: parts.more,
    columns: [
      { head: 'Number', class: 'mono', cell: (order) => order.number },
      { head: 'Supplier', cell: (order) => order.vendor_name },
      { head: 'Ordered', class: 'mono', cell: (order) => order.order_date },
      { head: 'Expected', class: 'mono', cell: (order) => order.expected_date ?? '—', isSpare: true },
      { head: 'State', class: 'state', cell: ({ status }) => pill(PO_SAYS[status] ?? status, PO_PILL[status]) },
      { head: 'Value', class: 'n', cell: (order) => money(order.ordered) },
      { head: 'Bills', class: 'n', cell: (order) => order.bill_count || '—', isSpare: true },
    ],
    open: ({ id }) => opens(showOrder, id),
    empty: empty(
      'No orders yet.',
      'An order records what you asked a supplier for, so that when the bill turns up at a different price you can see it rather than remember it. Nothing is posted to the books until the bill arrives.',
    ),
  })
