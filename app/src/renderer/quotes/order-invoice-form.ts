/** The dialog that makes an invoice of what an order owes, or of a part of it. */
import type { OrderView } from '../../core/quotes/orders'
import { finishOn, html, modal, note, onClick, parseHours, qty, run, textInput, value } from '../frame'
import { dueDate, invoiceDate, readDates } from './invoicing'
import { onTheShelf } from './shortfalls'

export function invoiceOrderForm({ id, number, lines }: OrderView): void {
  const owed = lines.filter(({ remainingMilli }) => remainingMilli > 0)
  modal(
    `Invoice ${number}`,
    html`<div class="row2">${invoiceDate('Issue date')} ${dueDate('Due')}</div>
      <section class="panel">
        <table aria-label="What is owed">
          <thead>
            <tr><th>What</th><th class="n">Owed</th><th class="n">On the shelf</th><th class="n now">Invoice now</th></tr>
          </thead>
          <tbody>
            ${owed.map(
              (line) => html`<tr>
                <td>${line.description}</td>
                <td class="n">${qty(line.remainingMilli)}</td>
                <td class="n">${onTheShelf(line)}</td>
                <td class="now">${textInput(`now${line.id}`, String(line.remainingMilli / 1000), { label: 'Invoice now', class: 'num' })}</td>
              </tr>`,
            )}
          </tbody>
        </table>
      </section>
      ${note(
        'This makes a draft. Ask for more than is owed and it is refused with both figures. An invoice for more than was ordered is a dispute, and the customer has the order in writing.',
      )}`,
    html`<button class="btn" data-close>Cancel</button>
      <button class="btn primary" id="soMake">Make the draft</button>`,
  )
  onClick('#soMake', async () => {
    const asked = owed.map((line) => ({ soLineId: line.id, qty: askedOf(line) })).filter((line) => line.qty > 0)
    if (!asked.length) throw new Error('Nothing to invoice.')
    const { closed, remainingMilli } = await run('orders:invoice', { soId: id, ...readDates(), lines: asked })
    finishOn(
      'invoices',
      closed ? 'Draft made, and the order is complete.' : `Draft made, ${qty(remainingMilli)} still owed.`,
    )
  })
}

function askedOf({ id }: OrderView['lines'][number]): number {
  const quantity = parseHours(value(`#now${id}`))
  if (quantity === null) throw new Error('Those quantities are not numbers.')
  return quantity
}
