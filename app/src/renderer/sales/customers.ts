/** Whom a document is for: the customers to choose from, and the dialog that adds one. */
import {
  actions,
  api,
  type Choice,
  comboField,
  form,
  html,
  notesField,
  numberField,
  read,
  textField,
  toast,
} from '../frame'

/** Without any customer yet there is nobody to write to: the first one is added on the way. */
export async function customersToChoose(): Promise<Choice<number>[]> {
  const customers = await api('customers:list')
  if (customers.length) return customers.map(({ id, name }) => ({ value: id, words: name }))
  toast('Add a customer first.', true)
  return (await newCustomer()) ? customersToChoose() : []
}

/** The field that says whom a document is for. Nobody is billed for standing first: one of several has to be chosen. */
export function customerField(customers: Choice<number>[], chosen?: number) {
  const only = customers.length === 1 ? customers[0]?.value : undefined
  return comboField('Customer', customers, chosen ?? only, { placeholder: 'Type a name' })
}

export function newCustomer(): Promise<number | null> {
  const typed = {
    name: textField('Name'),
    email: textField('Email'),
    termsDays: numberField('Terms, days', 30),
    address: notesField('Address'),
  }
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
