/** The dialog that takes a sales order. */
import {
  api,
  closeModal,
  dateIfAny,
  dateInput,
  dateOf,
  field,
  finishWith,
  html,
  modal,
  money,
  need,
  note,
  onClick,
  run,
  select,
  textInput,
  today,
  value,
} from '../frame'
import { chosenCustomer, customerField, customersToChoose } from '../sales/customers'
import { drawLines } from '../sales/line-editor'
import { showSalesOrder } from './order-view'

export async function salesOrderForm(): Promise<void> {
  const [customers, items] = await Promise.all([customersToChoose(), api('items:list')])
  if (!customers) return
  modal(
    'New sales order',
    html`<div class="row3">
        ${customerField(customers)}
        ${field('Taken', dateInput('soTaken', today()))}
        ${field('Promised', dateInput('soPromised', '', { placeholder: 'optional' }))}
      </div>
      <div class="row2">
        ${field('Their order number', textInput('soReference', '', { placeholder: 'PO-55512' }))}
        ${field(
          'Open it now',
          select('soStatus', [
            { value: 'open', words: 'yes, it is agreed' },
            { value: 'draft', words: 'no, keep it a draft' },
          ]),
        )}
      </div>
      <div id="soLines"></div>
      ${note(
        'An order posts nothing and commits no stock until it is open. A draft is a quote you have written down; an open order is a promise the back-order list will chase.',
      )}`,
    html`<span class="left">Ctrl+Enter to take it</span>
      <button class="btn" data-close>Cancel</button>
      <button class="btn primary" id="soTake">Take the order</button>`,
  )
  const readLines = drawLines(need('#soLines'), {
    items,
    placeholder: 'What they ordered',
    totals: ({ total }) => html`<span>Order total <b>${money(total)}</b></span>`,
  })
  onClick('#soTake', async () => {
    const { lines } = readLines()
    const id = await run('orders:create', {
      customerId: chosenCustomer(),
      orderDate: dateOf('#soTaken'),
      promisedDate: dateIfAny('#soPromised'),
      customerRef: value('#soReference'),
      status: value('#soStatus') as 'draft' | 'open',
      lines,
    })
    // Gone before anything else can fail: a second press would take a second order.
    closeModal()
    await finishWith(showSalesOrder, id, 'Order taken.')
  })
}
