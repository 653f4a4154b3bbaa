/** The two ways to use a credit note: it is set against an invoice, or the money is handed back. */
import type { CreditMemoView } from '../../core/sales/credit-notes'
import {
  accountCombo,
  accountsOf,
  amountInput,
  api,
  centsOf,
  dateInput,
  dateOf,
  empty,
  field,
  finishOn,
  html,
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

export async function applyForm({ id, number, customer_id, customer_name, totals }: CreditMemoView): Promise<void> {
  const invoices = await api('invoices:list', { customerId: customer_id, status: 'issued' })
  const owed = invoices.filter((invoice) => invoice.totals.balance > 0)
  const balanceOf = new Map(owed.map((invoice) => [String(invoice.id), invoice.totals.balance]))
  const suggested = (invoiceId: string | undefined) => Math.min(balanceOf.get(invoiceId ?? '') ?? 0, totals.remaining)
  const choices = owed.map((invoice) => ({
    value: invoice.id,
    words: `${invoice.number} · ${invoice.issue_date} · ${money(invoice.totals.balance)} outstanding`,
  }))
  modal(
    `Set ${number} against an invoice`,
    owed.length
      ? html`<div class="narrow">
          ${field('Invoice', select('apInvoice', choices))}
          <div class="row2">
            ${field('How much', amountInput('apAmount', suggested(String(owed[0]?.id))))}
            ${field('On what date', dateInput('apDate', today()))}
          </div>
          ${note(
            html`<b>This posts nothing.</b> ${number} already credited Accounts Receivable when it was issued and the
              invoice already debited it, so the money has moved in the ledger. This records which invoice it was for,
              which is what makes the invoice show the right balance.`,
          )}
          ${note(`${money(totals.remaining)} left on this credit note.`, 'plain')}
        </div>`
      : html`<div class="narrow">${empty(
          `${customer_name} has no outstanding invoices.`,
          'The credit stays available until they do, or you can refund the money instead.',
        )}</div>`,
    html`<button class="btn" data-close>Cancel</button>
      ${owed.length > 0 && html`<button class="btn primary" id="apApply">Set it against</button>`}`,
  )
  onChange<HTMLSelectElement>('#apInvoice', (invoice) => {
    need<HTMLInputElement>('#apAmount').value = money(suggested(invoice.value))
  })
  onClick('#apApply', async () => {
    await run('credits:apply', {
      creditId: id,
      invoiceId: Number(value('#apInvoice')),
      amount: typedAmount('#apAmount'),
      date: dateOf('#apDate'),
    })
    finishOn('credits', 'Set against the invoice. Nothing posted.')
  })
}

export function refundForm({ id, customer_name, totals }: CreditMemoView): void {
  const payers = accountsOf('asset', 'liability')
  const usual = payers.find(({ code }) => code === '1000') ?? payers[0]
  modal(
    `Refund ${customer_name}`,
    html`<div class="narrow">
      <div class="row2">
        ${field('How much', amountInput('rfAmount', totals.remaining))} ${field('On', dateInput('rfDate', today()))}
      </div>
      ${field('Out of', accountCombo('rfAccount', usual?.code, {}, payers))}
      ${field('Reference', textInput('rfReference', '', { placeholder: 'Check number, transaction id' }))}
      ${note('This one does post: the bank goes down and the credit is used up.')}
    </div>`,
    html`<button class="btn" data-close>Cancel</button>
      <button class="btn primary" id="rfRecord">Record the refund</button>`,
  )
  onClick('#rfRecord', async () => {
    await run('credits:refund', {
      creditId: id,
      amount: typedAmount('#rfAmount'),
      date: dateOf('#rfDate'),
      fromAccountCode: value('#rfAccount'),
      reference: value('#rfReference'),
    })
    finishOn('credits', 'Refund recorded.')
  })
}

function typedAmount(selector: string): number {
  const amountCents = centsOf(selector)
  if (amountCents === null || amountCents <= 0) throw new Error('That is not an amount I can read.')
  return amountCents
}
