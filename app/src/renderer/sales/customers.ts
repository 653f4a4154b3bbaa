/** Whom a document is for: the customers to choose from, and the dialog that adds one. */
import {
  actions,
  api,
  type Choice,
  combo,
  field,
  finishOn,
  html,
  type Markup,
  modal,
  onClick,
  run,
  textInput,
  toast,
  value,
} from '../frame'

/** Without any customer yet, there is nobody to write to: the dialog that adds the first one opens instead. */
export async function customersToChoose(): Promise<Choice[] | null> {
  const customers = await api('customers:list')
  if (customers.length) return customers.map(({ id, name }) => ({ value: id, words: name }))
  newCustomer()
  toast('Add a customer first.', true)
  return null
}

/** The field that says whom a document is for. Nobody is billed for standing first: one of several has to be chosen. */
export function customerField(customers: Choice[], chosen?: number): Markup {
  const only = customers.length === 1 ? customers[0]?.value : undefined
  return field('Customer', combo('customer', customers, chosen ?? only, { placeholder: 'Type a name' }))
}

/** The customer that the field holds. */
export function chosenCustomer(): number {
  const id = Number(value('#customer'))
  if (!id) throw new Error('Choose a customer.')
  return id
}

export function newCustomer(): void {
  modal(
    'New customer',
    html`<div class="narrow">
      ${field('Name', textInput('cuName'))}
      <div class="row2">
        ${field('Email', textInput('cuEmail'))} ${field('Terms, days', textInput('cuTerms', '30', { class: 'num' }))}
      </div>
      ${field('Address', html`<textarea id="cuAddress" rows="3"></textarea>`)}
    </div>`,
    html`<button class="btn" data-close>Cancel</button><button class="btn primary" id="cuCreate">Create</button>`,
  )
  onClick('#cuCreate', async () => {
    await run('customers:create', {
      name: value('#cuName'),
      email: value('#cuEmail'),
      address: value('#cuAddress'),
      termsDays: value('#cuTerms') || 30,
    })
    finishOn('invoices', 'Customer added.')
  })
}

actions.newCustomer = newCustomer
