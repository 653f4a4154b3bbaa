/** One invoice seen whole, with what can be done about it. */
import type { InvoiceView } from '../../core/sales/invoices'
import {
  actions,
  api,
  confirmBox,
  finishOn,
  finishWith,
  html,
  type Markup,
  modal,
  money,
  onClick,
  redraw,
  run,
} from '../frame'
import { paymentForm } from './payment-form'

export async function showInvoice(id: number): Promise<void> {
  const invoice = await api('invoices:get', { id })
  if (!invoice) return
  const { number, customer_name, customer_email, status, totals, pdf_path } = invoice
  const isOwed = status === 'issued' && totals.balance > 0
  modal(
    `Invoice ${number} · ${customer_name}`,
    html`<p class="dim">Issued ${invoice.issue_date}, due ${invoice.due_date}</p>
      ${linesOf(invoice)} ${strip(invoice)}`,
    html`<span class="left">${pdf_path ?? 'not yet saved as a PDF'}</span>
      ${status !== 'void' && totals.paid === 0 && html`<button class="btn danger" id="ivVoid">Void</button>`}
      ${isOwed && actions.payLinkFor && html`<button class="btn" id="ivPayLink">Pay link</button>`}
      ${status === 'issued' && actions.emailForm && html`<button class="btn" id="ivEmail">Email it</button>`}
      <button class="btn" id="ivPdf">Save PDF</button>
      <button class="btn" data-close>Close</button>
      ${isOwed && html`<button class="btn primary" id="ivPay">Record payment</button>`}
      ${status === 'draft' && html`<button class="btn primary" id="ivIssue">Issue</button>`}`,
  )
  onClick('#ivIssue', () => issue(id))
  onClick('#ivPay', () => paymentForm(invoice))
  onClick('#ivPayLink', () => actions.payLinkFor?.(id, invoice))
  onClick('#ivEmail', () =>
    actions.emailForm?.({ kind: 'invoice', id, number, who: customer_name, to: customer_email }),
  )
  onClick('#ivPdf', async () => {
    const { relPath } = await run('invoices:savePdf', { id, open: true })
    await finishWith(showInvoice, id, `Saved to ${relPath}`)
  })
  onClick('#ivVoid', () => voidIt(invoice))
}

actions.showInvoice = showInvoice

const linesOf = ({ lines, totals }: InvoiceView): Markup => html`<table aria-label="Lines">
  <thead><tr><th>Description</th><th class="n">Qty</th><th class="n">Rate</th><th class="n">Amount</th></tr></thead>
  <tbody>
    ${lines.map(
      (line) => html`<tr>
        <td>${line.description}</td>
        <td class="n">${line.qty_milli / 1000}</td>
        <td class="n">${money(line.unit_price_cents)}</td>
        <td class="n">${money(line.amount_cents)}</td>
      </tr>`,
    )}
    ${totals.tax !== 0 && html`<tr><td colspan="3">Sales tax</td><td class="n">${money(totals.tax)}</td></tr>`}
  </tbody>
  <tfoot><tr><td colspan="3">Total</td><td class="n">${money(totals.total)}</td></tr></tfoot>
</table>`

const strip = ({ totals, derivedStatus }: InvoiceView): Markup =>
  html`<div class="balance-strip ${totals.balance === 0 ? 'ok' : 'open'}">
    <span>Paid <b>${money(totals.paid)}</b></span>
    <span>Outstanding <b>${money(totals.balance)}</b></span>
    <span class="hint">Status <b>${derivedStatus}</b></span>
  </div>`

async function issue(id: number): Promise<void> {
  await run('invoices:issue', { id })
  try {
    await run('invoices:savePdf', { id })
  } catch (failure) {
    // It is issued all the same: the view says so, and offers to save the page again.
    redraw()
    await showInvoice(id)
    throw failure
  }
  finishOn('invoices', 'Issued and filed.')
}

async function voidIt({ id, number }: InvoiceView): Promise<void> {
  if (!(await confirmBox(`Void invoice ${number}? It keeps its number.`, { yes: 'Void it', danger: true }))) return
  await run('invoices:void', { id })
  finishOn('invoices', 'Voided.')
}
