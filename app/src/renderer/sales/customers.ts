/** Whom a sales document is for: the customers to choose from, and the dialog that adds one. */
import { actions, api, form, html, read } from '../frame'
import { partiesToChoose, partyField, partyFields } from '../trade/parties'

type Customers = Awaited<ReturnType<typeof customersToChoose>>

export const customersToChoose = () =>
  partiesToChoose({ list: () => api('customers:list'), add: newCustomer, none: 'Add a customer first.' })

export const customerField = (customers: Customers, chosen?: number) => partyField('Customer', customers, chosen)

export function newCustomer(): Promise<number | null> {
  const typed = partyFields()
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
