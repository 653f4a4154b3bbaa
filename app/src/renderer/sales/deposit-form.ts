/** The dialog that banks payments, and whatever else went in on the same slip, as one deposit. */
import type { HeldPayment } from '../../core/sales/undeposited'
import {
  $,
  $$,
  accountCombo,
  amountInput,
  appendLine,
  bankAccounts,
  byCode,
  centsOf,
  dateInput,
  dateOf,
  field,
  finishOn,
  goOnWithEnter,
  html,
  type Markup,
  modal,
  money,
  need,
  onClick,
  run,
  select,
  state,
  textInput,
  today,
  value,
} from '../frame'

export function depositForm(payments: HeldPayment[]): void {
  modal(
    'Bank these payments',
    html`<div class="row2">
        ${field('Date', dateInput('dpDate', today()))} ${field('Into', select('dpInto', byCode(bankAccounts())))}
      </div>
      <div class="row2">
        ${field('Reference', textInput('dpReference', '', { placeholder: 'slip number' }))}
        ${field('What this is', textInput('dpWhat', '', { placeholder: 'Tuesday run' }))}
      </div>
      <table class="slip" aria-label="On the slip">
        <thead><tr><th>From</th><th>Invoice</th><th class="n">Amount</th></tr></thead>
        <tbody>
          ${payments.map(
            (payment) => html`<tr>
              <td>${payment.customer_name}</td><td class="mono">${payment.invoice_number}</td>
              <td class="n">${money(payment.amount_cents)}</td>
            </tr>`,
          )}
        </tbody>
        <tbody id="dpOthers"></tbody>
        <tfoot><tr><td colspan="2">One line on the bank</td><td class="n" id="dpTotal"></td></tr></tfoot>
      </table>
      <div class="slip-more">
        <button class="btn sm" id="dpAdd">Add another line</button>
        <p class="dim">Anything else that went in on the same slip (interest, a cash sale, money you put in yourself)
          belongs here too, because the bank will show it all as one line.</p>
      </div>`,
    html`<button class="btn" data-close>Cancel</button><button class="btn primary" id="dpBank"></button>`,
  )
  const others = need('#dpOthers')
  const showTotal = () => {
    const total = [
      ...payments.map(({ amount_cents }) => amount_cents),
      ...readOthers(others).map(({ amount }) => amount),
    ].reduce((sum, amountCents) => sum + amountCents, 0)
    need('#dpTotal').textContent = money(total)
    need('#dpBank').textContent = `Bank ${money(total)}`
  }
  others.addEventListener('input', showTotal)
  // From the slip's last amount Enter goes to the button: a line that is half typed is not banked.
  goOnWithEnter(others, (field) => {
    const stops = [...$$('input', others), need('#dpBank')]
    return stops[stops.indexOf(field) + 1]
  })
  showTotal()
  onClick('#dpAdd', () => $('input', appendLine(others, otherLine($$('tr', others).length)))?.focus())
  onClick('#dpBank', async () => {
    await run('deposits:create', {
      date: dateOf('#dpDate'),
      bankCode: value('#dpInto'),
      paymentIds: payments.map(({ id }) => id),
      others: readOthers(others),
      memo: value('#dpWhat'),
      reference: value('#dpReference'),
    })
    finishOn('banking', 'Banked. Your statement will show one line.')
  })
}

function otherLine(index: number): Markup {
  const accounts = state.accounts.filter(({ cash_like }) => !cash_like)
  const usual = accounts.find(({ type }) => type === 'revenue')
  return html`<tr>
    <td>${textInput(`dpOther${index}`, '', { label: 'What it was', placeholder: 'what it was' })}</td>
    <td>${accountCombo(`dpAccount${index}`, usual?.code, { label: 'Account' }, accounts)}</td>
    <td class="n">${amountInput(`dpAmount${index}`, null, { label: 'Amount', placeholder: '0.00' })}</td>
  </tr>`
}

/** The lines that say how much. The others are not sent. */
const readOthers = (others: HTMLElement) =>
  $$('tr', others)
    .map((row) => ({
      accountCode: value('select', row),
      amount: centsOf('[data-amount]', row) ?? 0,
      description: value('[id^=dpOther]', row),
    }))
    .filter(({ amount }) => amount > 0)
