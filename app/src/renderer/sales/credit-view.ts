/** One credit note seen whole: what it takes back, what became of it, and what can be done with the rest. */
import type { CreditMemoView } from '../../core/sales/credit-notes'
import { api, card, finishOn, finishWith, html, type Markup, modal, money, note, onClick, run, toast } from '../frame'
import { applyForm, refundForm } from './credit-using'

export async function showCredit(id: number): Promise<void> {
  const credit = await api('credits:get', { id })
  if (!credit) {
    toast('That credit note is gone.', true)
    return
  }
  const { number, customer_name, status, totals } = credit
  const isDraft = status === 'draft'
  const isOpen = status === 'issued' && totals.remaining > 0
  modal(
    `${number} · ${customer_name}`,
    html`${figures(credit)} ${note(html`<b>Why:</b> ${credit.reason}`, 'plain')} ${linesOf(credit)} ${usesOf(credit)}
      ${note(
        isDraft
          ? 'Nothing has posted yet. Issuing it is what reaches the books.'
          : 'Setting a credit against an invoice posts nothing: this note already credited Accounts Receivable and the invoice already debited it, so the money has moved and the only thing missing was which invoice it was for.',
      )}`,
    html`${
      status === 'issued' &&
      totals.used === 0 &&
      html`<span class="left"><button class="btn danger" id="crVoid">Void it</button></span>`
    }
      <button class="btn" data-close>Close</button>
      ${!isDraft && html`<button class="btn" id="crPdf">Save the PDF</button>`}
      ${isOpen && html`<button class="btn" id="crRefund">Refund the money</button>`}
      ${isOpen && html`<button class="btn primary" id="crApply">Set against an invoice</button>`}
      ${isDraft && html`<button class="btn primary" id="crIssue">Issue it</button>`}`,
  )
  onClick('[data-application]', async ({ dataset }) => {
    await run('credits:unapply', { id: Number(dataset.application) })
    await finishWith(showCredit, id, 'Taken off.')
  })
  onClick('#crPdf', async () => {
    const { relPath } = await run('credits:savePdf', { id, open: true })
    toast(`Saved to ${relPath}.`)
  })
  onClick('#crIssue', async () => {
    await run('credits:issue', { id })
    await finishWith(showCredit, id, 'Issued and posted.')
  })
  onClick('#crVoid', async () => {
    await run('credits:void', { id, reason: 'Voided from the credits screen' })
    finishOn('credits', 'Voided, by reversal.')
  })
  onClick('#crApply', () => applyForm(credit))
  onClick('#crRefund', () => refundForm(credit))
}

const figures = ({ kind, status, totals }: CreditMemoView): Markup => html`<div class="cards">
  ${card('Credit', money(totals.total), kind === 'writeoff' ? 'written off to Bad Debts' : 'a return or overcharge')}
  ${card('Used', money(totals.used), `${money(totals.applied)} on invoices, ${money(totals.refunded)} refunded`)}
  ${card('Left on it', money(totals.remaining), status === 'issued' ? 'available' : status)}
</div>`

const linesOf = ({ lines, totals }: CreditMemoView): Markup => html`<section class="panel">
  <table aria-label="Lines">
    <thead><tr><th>Description</th><th>Account</th><th class="n">Amount</th></tr></thead>
    <tbody>
      ${lines.map(
        (line) => html`<tr>
          <td>${line.description}</td>
          <td class="dim">${line.account_code} ${line.account_name}</td>
          <td class="n">${money(line.amount_cents)}</td>
        </tr>`,
      )}
      ${totals.tax !== 0 && html`<tr><td colspan="2">Sales tax no longer owed</td><td class="n">${money(totals.tax)}</td></tr>`}
    </tbody>
    <tfoot><tr><td colspan="2">Total</td><td class="n">${money(totals.total)}</td></tr></tfoot>
  </table>
</section>`

const usesOf = ({ applications, refunds }: CreditMemoView): Markup => html`${
  applications.length > 0 &&
  html`<section class="panel">
    <h3>Set against</h3>
    <table aria-label="Set against">
      <thead><tr><th>Invoice</th><th>On</th><th class="n">Amount</th><td></td></tr></thead>
      <tbody>
        ${applications.map(
          (application) => html`<tr>
            <td class="mono">${application.invoice_number}</td>
            <td class="mono">${application.applied_date}</td>
            <td class="n">${money(application.amount_cents)}</td>
            <td class="acts"><button class="btn sm" data-application="${application.id}">Take off</button></td>
          </tr>`,
        )}
      </tbody>
    </table>
  </section>`
}
${
  refunds.length > 0 &&
  html`<section class="panel">
    <h3>Refunded</h3>
    <table aria-label="Refunded">
      <thead><tr><th>On</th><th>Out of</th><th class="n">Amount</th></tr></thead>
      <tbody>
        ${refunds.map(
          (refund) => html`<tr>
            <td class="mono">${refund.refund_date}</td>
            <td class="dim">${refund.account_code} ${refund.account_name}</td>
            <td class="n">${money(refund.amount_cents)}</td>
          </tr>`,
        )}
      </tbody>
    </table>
  </section>`
}`
