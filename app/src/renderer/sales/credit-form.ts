/** The dialog that credits a customer: for what came back or was charged wrongly, or for what will never be paid. */
import {
  type Choice,
  dateInput,
  dateOf,
  draw,
  field,
  finishWith,
  html,
  type Markup,
  modal,
  money,
  need,
  note,
  onChange,
  onClick,
  run,
  select,
  textInput,
  today,
  value,
} from '../frame'
import { showCredit } from './credit-view'
import { chosenCustomer, customerField, customersToChoose } from './customers'
import { drawLines } from './line-editor'
import { keepAsWritten, once } from './written'

const KINDS = [
  { value: 'credit', words: 'A return, an overcharge or a refund (reverses the sale)' },
  { value: 'writeoff', words: 'They are never going to pay (write it off to Bad Debts)' },
]

const EXPLANATIONS = {
  credit: html`<b>This reverses the sale.</b> Revenue comes back out and so does the sales tax, and the credit sits in
    Accounts Receivable until you set it against an invoice or hand the money back.`,
  writeoff: html`<b>A write-off is not a credit note.</b> The revenue was earned (the work was done and the sale
    happened), so this debits Bad Debts and leaves revenue alone. Reducing revenue instead would make a bad year look like
    a quiet one. Sales tax is left alone too: tax already remitted on an invoice that went bad may be recoverable, but
    that is a claim on a return rather than an entry here.`,
}

export async function creditForm(): Promise<void> {
  const customers = await customersToChoose()
  if (!customers) return
  modal(
    'Credit note to a customer',
    sheet(customers),
    html`<span class="left">Ctrl+Enter to issue</span>
      <button class="btn" data-close>Cancel</button>
      <button class="btn" id="saveDraft">Save as a draft</button>
      <button class="btn primary" id="crIssue">Issue it</button>`,
  )
  const readLines = drawLines(need('#crLines'), {
    items: [],
    placeholder: 'What is being credited',
    taxField: '#crTax',
    goesTo: () => (kindOf() === 'writeoff' ? 'goes to Bad Debts' : null),
    totals: ({ subtotal, tax, total }) =>
      html`<span>Subtotal <b>${money(subtotal)}</b></span>
        ${tax !== 0 && html`<span>Tax <b>${money(tax)}</b></span>`} <span>Credit <b>${money(total)}</b></span>`,
  })
  onChange('#crKind', followKind)
  followKind()

  const write = once(() =>
    run('credits:create', {
      customerId: chosenCustomer(),
      memoDate: dateOf('#crDate'),
      kind: kindOf(),
      reason: value('#crReason'),
      ...readLines(),
    }),
  )
  const issue = once(async () => run('credits:issue', { id: await write() }))
  onClick('#saveDraft', async () => finishWith(showCredit, await write(), 'Saved as a draft. Nothing posted.'))
  onClick('#crIssue', async () => {
    const id = await write()
    try {
      await issue()
    } catch (failure) {
      keepAsWritten('The credit note is kept as a draft. Press again to issue it, or find it under Credit notes.')
      throw failure
    }
    await finishWith(showCredit, id, 'Issued and posted.')
  })
}

const sheet = (customers: Choice[]): Markup => html`<div id="typed">
    <div class="sales-head">
      ${customerField(customers)}
      ${field('Date', dateInput('crDate', today()))}
      ${field('Sales tax %', textInput('crTax', '0', { class: 'num' }))}
    </div>
    <div class="row2">
      ${field('What kind', select('crKind', KINDS))}
      ${field('Why, in your own words', textInput('crReason', '', { placeholder: 'Returned a damaged sod pallet' }))}
    </div>
    <div id="crLines"></div>
  </div>
  <div id="reached" role="status"></div>`

const kindOf = () => value('#crKind') as 'credit' | 'writeoff'

/** A write-off takes no tax back. The lines hear of it as of any other change of the tax. */
function followKind(): void {
  const taxField = need<HTMLInputElement>('#crTax')
  taxField.disabled = kindOf() === 'writeoff'
  taxField.dispatchEvent(new Event('input'))
  draw(need('#reached'), note(EXPLANATIONS[kindOf()]))
}
