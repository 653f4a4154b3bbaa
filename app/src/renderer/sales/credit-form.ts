/** The dialog that credits a customer: for what came back or was charged wrongly, or for what will never be paid. */
import {
  $,
  api,
  combo,
  dateInput,
  dateOf,
  draw,
  field,
  html,
  modal,
  money,
  need,
  note,
  onChange,
  onClick,
  redraw,
  run,
  select,
  textInput,
  toast,
  today,
  value,
} from '../frame'
import { showCredit } from './credit-view'
import { newCustomer } from './customers'
import { drawLines } from './line-editor'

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
  const customers = await api('customers:list')
  if (!customers.length) {
    newCustomer()
    toast('Add a customer first.', true)
    return
  }
  const choices = customers.map(({ id, name }) => ({ value: id, words: name }))
  modal(
    'Credit note to a customer',
    html`<div id="crTyped">
        <div class="sales-head">
          ${field('Customer', combo('crCustomer', choices, choices[0]?.value))}
          ${field('Date', dateInput('crDate', today()))}
          ${field('Sales tax %', textInput('crTax', '0', { class: 'num' }))}
        </div>
        <div class="row2">
          ${field('What kind', select('crKind', KINDS))}
          ${field('Why, in your own words', textInput('crReason', '', { placeholder: 'Returned a damaged sod pallet' }))}
        </div>
        <div id="crLines"></div>
      </div>
      <div id="crNote" role="status"></div>`,
    html`<span class="left">Ctrl+Enter to issue</span>
      <button class="btn" data-close>Cancel</button>
      <button class="btn" id="crDraft">Save as a draft</button>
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
  const follow = () => {
    const taxField = need<HTMLInputElement>('#crTax')
    taxField.disabled = kindOf() === 'writeoff'
    // The lines hear of it as of any other change of the tax.
    taxField.dispatchEvent(new Event('input'))
    draw(need('#crNote'), note(EXPLANATIONS[kindOf()]))
  }
  onChange('#crKind', follow)
  follow()

  let written: Promise<number> | null = null
  /** Writes the note once. What failed later is taken up by the next press, with the note that is there. */
  const write = async () => {
    written ??= run('credits:create', {
      customerId: Number(value('#crCustomer')),
      memoDate: dateOf('#crDate'),
      kind: kindOf(),
      reason: value('#crReason'),
      ...readLines(),
    })
    try {
      return await written
    } catch (failure) {
      written = null
      throw failure
    }
  }
  onClick('#crDraft', async () => finish(await write(), 'Saved as a draft. Nothing posted.'))
  onClick('#crIssue', async () => {
    const id = await write()
    try {
      await run('credits:issue', { id })
    } catch (failure) {
      keepAsWritten()
      throw failure
    }
    finish(id, 'Issued and posted.')
  })
}

const kindOf = () => value('#crKind') as 'credit' | 'writeoff'

/** The draft is there already: it cannot be typed over. */
function keepAsWritten(): void {
  if (!$('#crTyped')) return
  need('#crTyped').inert = true
  need<HTMLButtonElement>('#crDraft').disabled = true
  draw(
    need('#crNote'),
    note('The credit note is kept as a draft. Press again to issue it, or find it under Credit notes.', 'warn'),
  )
  redraw()
}

async function finish(id: number, words: string): Promise<void> {
  redraw()
  await showCredit(id)
  toast(words)
}
