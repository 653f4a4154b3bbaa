/** The dialog for a new sales order. */
import { customerField, customersToChoose } from '../customers'
import {
  api,
  CTRL,
  dateField,
  documentDate,
  form,
  html,
  money,
  note,
  optional,
  read,
  selectField,
  textField,
} from '../frame'
import { jobField, openJobs } from '../jobs/choices'
import { documentLines } from '../sales/document-lines'
import { showSalesOrder } from './order-view'

const STATUSES = [
  { value: 'open' as const, words: 'yes, it is agreed' },
  { value: 'draft' as const, words: 'no, keep it a draft' },
]

/** When it was ordered, for when it was promised, and the customer's own number. */
export function orderFields() {
  const orderDate = documentDate('Taken')
  const earliest = () => orderDate.valueIfAny
  return {
    orderDate,
    promisedDate: optional(dateField('Promised', null, { placeholder: 'optional', earliest })),
    customerRef: textField('Their order number', '', { placeholder: 'PO-55512' }),
  }
}

export async function salesOrderForm(): Promise<void> {
  const [customers, items, jobs] = [await customersToChoose(), await api('items:list'), await openJobs()]
  if (!customers.length) return
  const typed = {
    customerId: customerField(customers),
    ...orderFields(),
    jobId: jobField(jobs),
    status: selectField('Open it now', STATUSES),
  }
  const lines = documentLines({
    items,
    placeholder: 'What they ordered',
    totals: ({ total }) => html`<span>Order total <b>${money(total)}</b></span>`,
  })
  const id = await form({
    title: 'New sales order',
    body: html`<div class="row">${typed.customerId} ${typed.orderDate} ${typed.promisedDate}</div>
      <div class="row">${typed.customerRef} ${typed.jobId} ${typed.status}</div>
      ${lines}
      ${note(
        'An order posts nothing and commits no stock until it is open. A draft is a quote you have written down; an open order is a promise the back-order list will chase.',
      )}`,
    hint: `${CTRL}+Enter to take it`,
    yes: 'Take the order',
    submit: () => api('orders:create', { ...read(typed), lines: lines.typed }),
    done: 'Order taken.',
  })
  if (id) await showSalesOrder(id)
}
salesOrderForm.comesTo = 'orders:create' as const
