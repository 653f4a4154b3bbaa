/** The field for choosing a customer, and the dialogs that add or change one. */
import type { Answer } from '../../api'
import {
  actions,
  api,
  editing,
  existing,
  form,
  html,
  linky,
  type Markup,
  mayAsk,
  mayPress,
  opens,
  read,
} from '../frame'
import { type Parties, partiesToChoose, partyField, partyFields } from '../trade/parties'

type Customer = Answer<'customers:list'>[number]

const CUSTOMERS: Parties<Customer> = {
  list: () => api('customers:list'),
  add: addCustomer,
  mayAdd: () => mayAsk('customers:create'),
  none: 'Add a customer first.',
}

export const customersToChoose = () => partiesToChoose(CUSTOMERS)

export const customerField = (customers: Customer[], chosen?: number | null) =>
  partyField('Customer', CUSTOMERS, customers, chosen)

export const newCustomer = () => addCustomer()
newCustomer.comesTo = 'customers:create' as const

function addCustomer(name?: string): Promise<number | null> {
  const typed = partyFields({ name })
  return form({
    title: 'New customer',
    body: bodyOf(typed),
    yes: 'Create',
    submit: () => api('customers:create', read(typed)),
    done: 'Customer added.',
  })
}

const bodyOf = (typed: ReturnType<typeof partyFields>): Markup =>
  html`${typed.name}
    <div class="row2">${typed.email} ${typed.termsDays}</div>
    ${typed.address}`

actions.newCustomer = newCustomer

/** The name of a document's customer, which leads to what is known of them. */
export const customerOf = ({ customer_id: id, customer_name: name }: { customer_id: number; customer_name: string }) =>
  mayPress(changeCustomer) ? linky(name, opens(changeCustomer, id)) : name

async function changeCustomer(id: number): Promise<void> {
  const customer = existing((await api('customers:list')).find((each) => each.id === id) ?? null, 'customer')
  const typed = partyFields(customer)
  const edit = editing(() => read(typed), typed)
  await form({
    title: customer.name,
    body: bodyOf(typed),
    yes: 'Save',
    submit: () => edit.save((changes) => api('customers:update', { id, ...changes })),
    done: 'Saved.',
  })
}
changeCustomer.comesTo = 'customers:update' as const
