/** One sales order seen whole: what was agreed, what has gone out, and what is still owed. */
import type { OrderView } from '../../core/quotes/orders'
import {
  api,
  card,
  finishOn,
  finishWith,
  html,
  type Markup,
  modal,
  money,
  note,
  onClick,
  pill,
  qty,
  run,
} from '../frame'
import { invoiceOrderForm } from './order-invoice-form'
import { onTheShelf } from './shortfalls'

export async function showSalesOrder(id: number): Promise<void> {
  const order = await api('orders:get', { id })
  if (!order) return
  const { number, customer_name, status } = order
  const isLive = status === 'draft' || status === 'open'
  modal(
    `${number} · ${customer_name}`,
    html`${figures(order)} ${linesOf(order)} ${order.invoices.length > 0 && invoicesOf(order)}
      ${note(
        'Invoicing makes a draft. Voiding that invoice later puts the quantities straight back on this order, with nothing to remember to do.',
      )}`,
    html`<button class="btn" data-close>Close</button>
      ${isLive && html`<button class="btn danger" id="soCancel">Cancel it</button>`}
      ${status === 'open' && html`<button class="btn" id="soClose">Close it</button>`}
      ${status === 'draft' && html`<button class="btn primary" id="soOpen">Open it</button>`}
      ${status === 'open' && html`<button class="btn primary" id="soInvoice">Invoice what is owed</button>`}`,
  )
  onClick('#soInvoice', () => invoiceOrderForm(order))
  onClick('#soOpen', async () => {
    await run('orders:open', { soId: id })
    await finishWith(showSalesOrder, id, 'Open. It will show in the back-order list now.')
  })
  onClick('#soClose', async () => {
    const { shortMilli } = await run('orders:close', { soId: id, reason: 'closed by hand' })
    finishOn('salesorders', shortMilli > 0 ? `Closed ${qty(shortMilli)} short.` : 'Closed.')
  })
  onClick('#soCancel', async () => {
    await run('orders:cancel', { soId: id, reason: 'cancelled by hand' })
    finishOn('salesorders', 'Cancelled.')
  })
}

function figures({ totals, lines, ...order }: OrderView): Markup {
  const owedCents = lines.reduce((sum, { remainingCents }) => sum + remainingCents, 0)
  const { order_date, customer_ref, promised_date, status, close_reason } = order
  return html`<div class="cards">
    ${card('Ordered', money(totals.subtotal), `${order_date}${customer_ref && `, their ref ${customer_ref}`}`)}
    ${card('Still owed', money(owedCents), promised_date ? `promised ${promised_date}` : 'no date promised')}
    ${card('Status', status, close_reason)}
  </div>`
}

const linesOf = ({ lines }: OrderView): Markup => html`<section class="panel">
  <table aria-label="Lines">
    <thead>
      <tr>
        <th>What</th><th class="n">Ordered</th><th class="n">Shipped</th><th class="n">Owed</th>
        <th class="n">On the shelf</th><th class="n">Each</th>
      </tr>
    </thead>
    <tbody>
      ${lines.map(
        (line) => html`<tr>
          <td>${line.description} <span class="dim">${line.item_code}</span></td>
          <td class="n">${qty(line.qty_milli)}</td>
          <td class="n dim">${qty(line.shippedMilli)}</td>
          <td class="n"><b>${qty(line.remainingMilli)}</b></td>
          <td class="n">${onTheShelf(line)}</td>
          <td class="n dim">${money(line.unit_price_cents)}</td>
        </tr>`,
      )}
    </tbody>
  </table>
</section>`

const TONES = { draft: '', issued: 'ok', void: 'bad' } as const

const invoicesOf = ({ invoices }: OrderView): Markup => html`<section class="panel">
  <h3>Invoiced off this order</h3>
  <table aria-label="Invoiced off this order">
    <tbody>
      ${invoices.map(
        ({ number, issue_date, status }) => html`<tr>
          <td class="mono">${number}</td>
          <td class="mono dim">${issue_date}</td>
          <td>${pill(status, TONES[status])}</td>
        </tr>`,
      )}
    </tbody>
  </table>
</section>`
