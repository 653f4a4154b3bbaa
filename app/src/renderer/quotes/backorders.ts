/** The sheet of back orders: ordered items that are not in stock, and the customers who wait for them. */
import type { BackorderReport } from '../../core/quotes/committed-stock'
import { api, empty, html, type Markup, modal, note, panel, qty, table } from '../frame'
import { promisedDay } from './shortfalls'

export const backordersSheet = (): Promise<void> =>
  modal(async () => {
    const { items } = await api('orders:backorders')
    return {
      title: 'Back orders',
      body: items.length
        ? html`${items.map(itemPanel)}
            ${note(
              'Oldest promise first, because a late order is still owed to whoever ordered first. What it would cost to buy the shortfall is not here: nobody can know a replenishment price from this data, so it is not invented.',
            )}`
        : empty('Nothing on back order.', 'Everything promised is on the shelf.'),
    }
  })
backordersSheet.comesTo = 'orders:backorders' as const

const itemPanel = ({ code, name, orders, ...item }: BackorderReport['items'][number]): Markup =>
  panel(
    `${code}: ${name}`,
    html`${table({
      label: code,
      rows: orders,
      columns: [
        { head: 'Order', class: 'mono', cell: (order) => order.number },
        { head: 'Customer', cell: (order) => order.customer_name },
        { head: 'Promised', class: 'mono', cell: (order) => promisedDay(order.promised_date, order.late, 'no date') },
        { head: 'Owed', class: 'n', cell: (order) => qty(order.owed_milli) },
      ],
    })}
      <div class="panel-foot">
        <span>
          On the shelf ${qty(item.onHandMilli)}, committed ${qty(item.committedMilli)}, short <b>${qty(item.shortMilli)}</b>.
        </span>
      </div>`,
  )
