/** The dialog that writes an invoice, as a draft or right into the books. */
import type { Payload } from '../../api'
import {
  actions,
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
  onClick,
  redraw,
  run,
  textInput,
  toast,
  today,
  value,
} from '../frame'
import { newCustomer } from './customers'
import { finish } from './finish'
import { drawLines } from './line-editor'

export async function invoiceForm(): Promise<void> {
  const [customers, items] = await Promise.all([api('customers:list'), api('items:list')])
  if (!customers.length) {
    newCustomer()
    toast('Add a customer first.', true)
    return
  }
  const choices = customers.map(({ id, name }) => ({ value: id, words: name }))
  modal(
    'New invoice',
    html`<div id="ivTyped">
        <div class="sales-head">
          ${field('Customer', combo('ivCustomer', choices, choices[0]?.value))}
          ${field('Issue date', dateInput('ivDate', today()))}
          ${field('Sales tax %', textInput('ivTax', '0', { class: 'num' }))}
        </div>
        <div id="ivLines"></div>
        ${field('Memo on the invoice', html`<textarea id="ivMemo" rows="2"></textarea>`)}
      </div>
      <div id="ivReached" role="status"></div>`,
    html`<span class="left">Ctrl+Enter to issue</span>
      <button class="btn" data-close>Cancel</button>
      <button class="btn" id="ivDraft">Save draft</button>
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
  const steps = stepsOf(() => ({
    customerId: Number(value('#ivCustomer')),
    issueDate: dateOf('#ivDate'),
    memo: value('#ivMemo'),
    ...readLines(),
  }))
  onClick('#ivDraft', async () => {
    await steps.write()
    finish('Draft saved.')
  })
  onClick('#ivIssue', async () => finish(`Issued. PDF saved to ${await steps.issueAndFile()}`))
}

/** From a typed invoice to its filed page. Each step is taken once: after a failure the next press goes on from there. */
function stepsOf(readInvoice: () => Payload<'invoices:create'>) {
  let written: Promise<number> | null = null
  let isIssued = false

  async function write(): Promise<number> {
    written ??= run('invoices:create', readInvoice())
    try {
      return await written
    } catch (failure) {
      written = null
      throw failure
    }
  }

  async function issueAndFile(): Promise<string> {
    const id = await write()
    try {
      if (!isIssued) await run('invoices:issue', { id })
      isIssued = true
      return (await run('invoices:savePdf', { id })).relPath
    } catch (failure) {
      keepAsWritten(isIssued)
      throw failure
    }
  }

  return { write, issueAndFile }
}

/** What is written cannot be typed over. */
function keepAsWritten(isIssued: boolean): void {
  need('#ivTyped').inert = true
  need<HTMLButtonElement>('#ivDraft').disabled = true
  draw(
    need('#ivReached'),
    note(
      isIssued
        ? 'The invoice is issued. Only its PDF is missing: press again to save it.'
        : 'The invoice is kept as a draft. Press again to issue it, or find it under Invoices.',
      'warn',
    ),
  )
  redraw()
}

actions.invoiceForm = invoiceForm
