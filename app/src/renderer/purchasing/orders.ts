/** The purchase orders, newest first. */
import type { Answer } from '../../api'
import { sumOf } from '../../core/ledger/money'
import {
  api,
  button,
  card,
  counted,
  empty,
  html,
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

screens.orders = async () => {
  const orders = await api('po:list')
  const open = orders.filter(({ status }) => status === 'draft' || status === 'sent')
  const onOrder = sumOf(open, ({ ordered }) => ordered)
  return {
    buttons: button('New order', opens(newOrderForm), 'primary'),
    body: html`<div class="cards">
        ${card('On order', money(onOrder), `${counted(open.length, 'order')} still open`)}
        ${card('Orders', String(orders.length), 'all time')}
      </div>
      ${panel('', listOf(orders))}`,
  }
}

const listOf = (orders: Answer<'po:list'>): Markup =>
  list({
    label: 'Purchase orders',
    rows: orders,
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
