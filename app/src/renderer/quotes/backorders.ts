/** Who waits for what the shelf does not hold. */
import type { BackorderReport } from '../../core/quotes/committed-stock'
import { api, empty, html, type Markup, modal, note, qty } from '../frame'
import { promisedDay } from './shortfalls'

export async function backordersSheet(): Promise<void> {
  const { items } = await api('orders:backorders')
  modal(
    'Back orders',
    items.length
      ? html`${items.map(itemPanel)}
          ${note(
            'Oldest promise first, because a late order is still owed to whoever ordered first. What it would cost to buy the shortfall is not here: nobody can know a replenishment price from this data, so it is not invented.',
          )}`
      : empty('Nothing on back order.', 'Everything promised is on the shelf.'),
    html`<button class="btn" data-close>Close</button>`,
  )
}

const itemPanel = ({
  code,
  name,
  orders,
  ...item
}: BackorderReport['items'][number]): Markup => html`<section class="panel">
  <h3>${code}: ${name}</h3>
  <table aria-label="${code}">
    <thead><tr><th>Order</th><th>Customer</th><th>Promised</th><th class="n">Owed</th></tr></thead>
    <tbody>
      ${orders.map(
        (order) => html`<tr>
          <td class="mono">${order.number}</td>
          <td>${order.customer_name}</td>
          <td class="mono">${promisedDay(order.promised_date, order.late, 'no date')}</td>
          <td class="n">${qty(order.owed_milli)}</td>
        </tr>`,
      )}
    </tbody>
  </table>
  <div class="panel-foot">
    <span>
      On the shelf ${qty(item.onHandMilli)}, committed ${qty(item.committedMilli)}, short <b>${qty(item.shortMilli)}</b>.
    </span>
  </div>
</section>`
