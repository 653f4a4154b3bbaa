/** The field for choosing a customer, and the dialog that adds one. */
import type { Answer } from '../../api'
import { actions, api, form, html, mayAsk, read } from '../frame'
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
  const typed = partyFields(name)
  return form({
    title: 'New customer',
    body: html`${typed.name}
      <div class="row2">${typed.email} ${typed.termsDays}</div>
      ${typed.address}`,
    yes: 'Create',
    submit: () => api('customers:create', read(typed)),
    done: 'Customer added.',
  })
}

actions.newCustomer = newCustomer
