/** The dialog that adds a customer. */
import { actions, field, html, modal, onClick, run, textInput, value } from '../frame'
import { finish } from './finish'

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
      termsDays: Number(value('#cuTerms') || 30),
    })
    finish('Customer added.')
  })
}

actions.newCustomer = newCustomer
