/** The dialog that records money received against an invoice. */
import type { InvoiceView } from '../../core/sales/invoices'
import {
  amountInput,
  api,
  bankAccounts,
  byCode,
  centsOf,
  dateInput,
  dateOf,
  field,
  finishOn,
  html,
  modal,
  onClick,
  run,
  select,
  textInput,
  today,
  value,
} from '../frame'

export async function paymentForm({ id, number, totals }: InvoiceView): Promise<void> {
  const holding = await api('deposits:account').catch(() => null)
  const into = byCode(bankAccounts())
  if (holding) into.unshift({ value: holding.code, words: 'Hold until deposited' })
  modal(
    `Payment on ${number}`,
    html`<div class="narrow">
      <div class="row2">
        ${field('Date', dateInput('pyDate', today()))} ${field('Amount', amountInput('pyAmount', totals.balance))}
      </div>
      ${field('Into', select('pyInto', into))}
      <div class="row2">
        ${field('Method', textInput('pyMethod', '', { placeholder: 'check, ACH, card' }))}
        ${field('Reference', textInput('pyReference'))}
      </div>
    </div>`,
    html`<button class="btn" data-close>Cancel</button><button class="btn primary" id="pyRecord">Record</button>`,
  )
  onClick('#pyRecord', async () => {
    await run('invoices:payment', {
      invoiceId: id,
      date: dateOf('#pyDate'),
      amount: centsOf('#pyAmount') ?? 0,
      method: value('#pyMethod'),
      reference: value('#pyReference'),
      depositAccountCode: value('#pyInto'),
    })
    finishOn('invoices', 'Payment recorded.')
  })
}
