/** The dialog that writes an invoice, as a draft or right into the books. */
import {
  actions,
  api,
  dateInput,
  dateOf,
  field,
  finishOn,
  html,
  modal,
  money,
  need,
  onClick,
  run,
  textInput,
  today,
  value,
} from '../frame'
import { chosenCustomer, customerField, customersToChoose } from './customers'
import { drawLines } from './line-editor'
import { keepAsWritten, once } from './written'

export async function invoiceForm(): Promise<void> {
  const [customers, items] = await Promise.all([customersToChoose(), api('items:list')])
  if (!customers) return
  modal(
    'New invoice',
    html`<div id="typed">
        <div class="sales-head">
          ${customerField(customers)}
          ${field('Issue date', dateInput('ivDate', today()))}
          ${field('Sales tax %', textInput('ivTax', '0', { class: 'num' }))}
        </div>
        <div id="ivLines"></div>
        ${field('Memo on the invoice', html`<textarea id="ivMemo" rows="2"></textarea>`)}
      </div>
      <div id="reached" role="status"></div>`,
    html`<span class="left">Ctrl+Enter to issue</span>
      <button class="btn" data-close>Cancel</button>
      <button class="btn" id="saveDraft">Save draft</button>
      <button class="btn primary" id="ivIssue">Issue and save PDF</button>`,
  )
  const readLines = drawLines(need('#ivLines'), {
    items,
    placeholder: 'What you did',
    taxField: '#ivTax',
    totals: ({ subtotal, tax, total }) =>
      html`<span>Subtotal <b>${money(subtotal)}</b></span><span>Tax <b>${money(tax)}</b></span>
        <span>Total <b>${money(total)}</b></span>`,
  })
  const write = once(() =>
    run('invoices:create', {
      customerId: chosenCustomer(),
      issueDate: dateOf('#ivDate'),
      memo: value('#ivMemo'),
      ...readLines(),
    }),
  )
  const issue = once(async () => run('invoices:issue', { id: await write() }))
  onClick('#saveDraft', async () => {
    await write()
    finishOn('invoices', 'Draft saved.')
  })
  onClick('#ivIssue', async () => {
    const relPath = await issueAndFile(await write(), issue)
    finishOn('invoices', `Issued. PDF saved to ${relPath}`)
  })
}

async function issueAndFile(id: number, issue: () => Promise<unknown>): Promise<string> {
  let reached = 'The invoice is kept as a draft. Press again to issue it, or find it under Invoices.'
  try {
    await issue()
    reached = 'The invoice is issued. Only its PDF is missing: press again to save it.'
    return (await run('invoices:savePdf', { id })).relPath
  } catch (failure) {
    keepAsWritten(reached)
    throw failure
  }
}

actions.invoiceForm = invoiceForm
