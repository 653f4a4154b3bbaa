/** Money that was received and waits to be banked, and what was banked of late. It stands among the bank's affairs. */
import type { Answer } from '../../api'
import {
  actions,
  api,
  counted,
  dateInput,
  dateOf,
  draw,
  drawList,
  field,
  finishOn,
  html,
  type Markup,
  modal,
  money,
  need,
  note,
  onClick,
  pill,
  run,
  textInput,
  today,
  value,
} from '../frame'
import { depositForm } from './deposit-form'

type Waiting = Answer<'deposits:waiting'>
type Deposit = Answer<'deposits:list'>[number]

const DEPOSITS_SHOWN = 15

actions.deposits = async () => {
  try {
    const answers = await Promise.all([
      api('deposits:waiting'),
      api('deposits:list', { limit: DEPOSITS_SHOWN }),
      api('deposits:check', { asOf: today() }),
    ])
    return (place) => drawDeposits(place, ...answers)
  } catch (failure) {
    const words = `Could not read what is waiting to be banked: ${(failure as Error).message}`
    return (place) => draw(place, note(words, 'bad'))
  }
}

function drawDeposits(
  place: HTMLElement,
  waiting: Waiting,
  deposits: Deposit[],
  check: Answer<'deposits:check'>,
): void {
  if (!waiting.rows.length && !deposits.length) {
    draw(place, html``)
    return
  }
  draw(
    place,
    html`${!check.agrees && disagreement(check)} ${waiting.rows.length > 0 && waitingPanel(waiting)}
      ${deposits.length > 0 && html`<section class="panel"><h3>Deposits</h3><div id="deposits"></div></section>`}`,
  )
  if (waiting.rows.length) wireWaiting(place, waiting)
  if (deposits.length) drawBanked(need('#deposits', place), deposits)
}

const disagreement = ({ account, ledger, listed, difference }: Answer<'deposits:check'>): Markup =>
  note(
    html`<b>${account.code} ${account.name} does not agree with this list.</b> The ledger holds ${money(ledger)}; the
      payments below come to ${money(listed)}, a difference of ${money(Math.abs(difference))}. Something reached that
      account other than a customer payment, most likely a journal entry. The deposit screen cannot clear it.`,
    'bad',
  )

const waitingPanel = ({ account, rows, total }: Waiting): Markup => html`<section class="panel">
  <div class="panel-bar">
    <h3>Waiting to be banked</h3>
    ${pill(String(rows.length), 'warn')}
    <span class="grow"></span>
    <span class="dim">${money(total)} in ${account.code} ${account.name}</span>
  </div>
  <p class="panel-lead">Tick the ones that went in on the same slip. They become one line on the bank account, which is
    the one line your statement will show.</p>
  <div id="waiting"></div>
  <div class="panel-foot">
    <span id="ticked" role="status"></span><button class="btn primary" id="bankThese">Bank these</button>
  </div>
</section>`

function wireWaiting(place: HTMLElement, { rows }: Waiting): void {
  const ticked = new Set(rows)
  const inOrder = () => rows.filter((payment) => ticked.has(payment))
  const sumUp = () => {
    const sum = inOrder().reduce((total, { amount_cents }) => total + amount_cents, 0)
    need('#ticked', place).textContent = ticked.size
      ? `${ticked.size} of ${rows.length}, ${money(sum)}`
      : 'nothing ticked'
    need<HTMLButtonElement>('#bankThese', place).disabled = !ticked.size
  }
  drawList(need('#waiting', place), {
    label: 'Waiting to be banked',
    rows,
    columns: [
      {
        head: '',
        width: '42px',
        cell: (payment) =>
          html`<input type="checkbox" data-do="tick" aria-label="${payment.invoice_number}, ${money(payment.amount_cents)}" ${ticked.has(payment) && 'checked'}>`,
      },
      { head: 'Received', class: 'mono', cell: (payment) => payment.paid_date },
      { head: 'From', cell: (payment) => payment.customer_name },
      { head: 'Invoice', class: 'mono', cell: (payment) => payment.invoice_number },
      { head: 'Method', class: 'dim', width: '130px', cell: (payment) => payment.method || '—' },
      { head: 'Amount', class: 'n', cell: (payment) => money(payment.amount_cents) },
    ],
    acts: {
      tick: (payment, box) => {
        if ((box as HTMLInputElement).checked) ticked.add(payment)
        else ticked.delete(payment)
        sumUp()
      },
    },
  })
  sumUp()
  onClick('#bankThese', () => depositForm(inOrder()), place)
}

function drawBanked(place: HTMLElement, deposits: Deposit[]): void {
  drawList(place, {
    label: 'Deposits',
    rows: deposits,
    columns: [
      { head: 'Date', class: 'mono', cell: (deposit) => faded(deposit, deposit.deposit_date) },
      { head: 'Into', cell: (deposit) => faded(deposit, `${deposit.bank_code} ${deposit.bank_name}`) },
      {
        head: 'What',
        cell: (deposit) =>
          faded(deposit, html`${deposit.memo || '—'} ${deposit.status === 'void' && pill('void', 'bad')}`),
      },
      { head: 'Lines', class: 'n roomy', width: '70px', cell: (deposit) => faded(deposit, deposit.lines) },
      { head: 'Amount', class: 'n', cell: (deposit) => faded(deposit, money(deposit.total)) },
      {
        head: '',
        class: 'acts',
        width: '84px',
        cell: ({ status }) => status === 'posted' && html`<button class="btn sm" data-do="void">Void</button>`,
      },
    ],
    acts: { void: ({ id }) => voidDepositForm(id) },
  })
}

const faded = ({ status }: Deposit, shown: Markup | string | number) =>
  status === 'void' ? html`<span class="dim">${shown}</span>` : shown

function voidDepositForm(id: number): void {
  modal(
    'Void this deposit',
    html`<div class="narrow">
      <p>The entry is reversed rather than deleted, and the payments go back on the waiting list so they can be banked
        again.</p>
      ${field('Why', textInput('dpWhy', '', { placeholder: 'banked into the wrong account' }))}
      ${field('Date of the reversal', dateInput('dpVoided', today()))}
    </div>`,
    html`<button class="btn" data-close>Cancel</button><button class="btn danger" id="dpVoid">Void it</button>`,
  )
  onClick('#dpVoid', async () => {
    const { released } = await run('deposits:void', { id, reason: value('#dpWhy'), date: dateOf('#dpVoided') })
    finishOn('banking', `Voided. ${counted(released, 'payment')} ${released === 1 ? 'is' : 'are'} waiting again.`)
  })
}
