/** A single pay run: its people, its cost and its entry. */
import type { Answer } from '../../api'
import type { EntryView } from '../../core/ledger/journal'
import { sumOf } from '../../core/ledger/money'
import type { PayRunLine, PayRunView } from '../../core/payroll/run-view'
import {
  api,
  button,
  card,
  confirmBox,
  counted,
  dateField,
  deed,
  done,
  empty,
  form,
  here,
  html,
  linky,
  list,
  type Markup,
  money,
  moneyIfAny,
  note,
  opens,
  type Page,
  panel,
  qty,
  show,
  state,
  sumLine,
  toast,
} from '../frame'
import { regularRateCell } from './labels'
import { addingPanel } from './pay-run-adding'
import { payRunLineForm } from './pay-run-line-form'
import { ratesForm } from './rates-form'

type Accounts = Answer<'payroll:accounts'>

export async function payRunPage(id: number): Promise<Page> {
  const [run, accounts] = await Promise.all([api('payrun:get', { id }), api('payroll:accounts')])
  const { periodStart, periodEnd, status, warnings, entryId, reversal } = run
  const isDraft = status === 'draft'
  return {
    title: `Pay run · ${periodStart} to ${periodEnd}`,
    buttons: html`${button('Back to payroll', here(leave))}
      ${isDraft && deed('payrun:delete', 'Throw this run away', () => throwAway(run), 'danger')}
      ${isDraft && button('Confirm pay and record it', opens(confirmRun, id), 'primary')}
      ${status === 'posted' && button('Take it back', opens(takeBack, run), 'danger')}`,
    body: html`${figures(run)}
      ${reversal && takenBack(reversal, entryId)}
      ${!reversal && warnings.length > 0 && note(html`${warnings.map((warning) => html`<div>${warning}</div>`)}`, 'warn')}
      ${isDraft && missingAccounts(run, accounts)}
      ${isDraft && (await addingPanel(run))} ${panel('On this run', linesOf(run))} ${entryPanel(run, accounts)}
      ${!reversal && standing(run)}`,
  }
}

const takenBack = ({ id, entry_date }: EntryView, entryId: number | null): Markup =>
  note(
    html`<b>Taken back on ${entry_date}.</b> Entry ${id} in the Journal reverses entry ${entryId}. Nobody counts as paid by
      this run, and its timesheet hours can go on another.`,
    'warn',
  )

/** Says whether the run is posted, and on which date. */
function standing({ payDate, status, entryId }: PayRunView): Markup {
  if (status === 'draft') return note(`Dated ${payDate}. Nothing is posted until you press it.`, 'plain')
  return note(
    html`<b>Posted, dated ${payDate}.</b> Entry ${entryId} in the Journal. Its figures are frozen: changing a rate now cannot
      restate what was already paid. A run that was wrong is taken back as a whole, and its people are paid anew.`,
    'ok',
  )
}

const leave = (): void => show('payroll')

/**
 * Names the accounts that the run needs but the books do not have. This can happen after an import from another
 * program.
 */
function missingAccounts({ lines, remit, totals }: PayRunView, accounts: Accounts): Markup | false {
  const missing = [
    totals.burden > 0 && !accounts.taxesCode && 'your payroll tax',
    remit === 'self' && !accounts.liabilityCode && 'the tax you hold until you deposit it',
    !accounts.payFromCode && 'the money that is paid out',
  ].filter((words) => words !== false)
  return (
    lines.length > 0 &&
    missing.length > 0 &&
    note(
      html`<b>This run cannot be posted yet.</b> These books name no account for ${missing.join(', nor for ')}. Add what is
        missing to the Chart of accounts, then
        ${linky('choose it here', opens(ratesForm))}.`,
      'warn',
    )
  )
}

const figures = ({ totals, remit }: PayRunView): Markup => html`<div class="cards">
  ${card('Gross pay', money(totals.gross), `${qty(totals.hours)} hours, ${qty(totals.overtimeHours)} of them overtime`)}
  ${card('Your tax on top', money(totals.burden), 'employer share only')}
  ${card('What it costs you', money(totals.loaded), 'the number that prices a job')}
  ${card(
    'Leaving the bank',
    money(totals.cash),
    remit === 'self' ? 'net pay; the tax waits in a liability' : 'net pay and every tax, in one debit',
  )}
</div>`

const linesOf = (run: PayRunView): Markup => {
  const { status, remit, lines, totals } = run
  return list<PayRunLine>({
    label: 'On this run',
    rows: lines,
    open: status === 'draft' ? (line) => opens(payRunLineForm, line, run) : undefined,
    columns: [
      {
        head: 'Who',
        cell: (line) => html`${line.worker.name}<span class="dim">${remarksOn(line)}</span>`,
      },
      { head: 'Job', cell: ({ job }) => job },
      { head: 'Hours', class: 'n', cell: ({ pay }) => qty(pay.hours), total: qty(totals.hours) },
      {
        head: 'Overtime',
        class: 'n',
        cell: ({ pay }) => (pay.overtimeHours ? qty(pay.overtimeHours) : DASH),
        total: qty(totals.overtimeHours),
      },
      { head: 'Regular rate', class: 'n', cell: ({ pay }) => regularRateCell(pay.weeks), total: '', isSpare: true },
      {
        head: 'Straight',
        class: 'n',
        cell: ({ pay }) => money(pay.straight),
        total: money(totals.gross - totals.premium - totals.bonus),
        isSpare: true,
      },
      {
        head: 'Premium',
        class: 'n',
        cell: ({ pay }) => moneyIfAny(pay.premium) || DASH,
        total: money(totals.premium),
        isSpare: true,
      },
      { head: 'Gross', class: 'n', cell: ({ pay }) => html`<b>${money(pay.gross)}</b>`, total: money(totals.gross) },
      ...(remit === 'self'
        ? [
            {
              head: 'Withheld',
              class: 'n',
              cell: ({ withheld }: PayRunLine) => moneyIfAny(withheld) || DASH,
              total: money(totals.withheld),
            },
          ]
        : []),
      {
        head: 'Your tax',
        class: 'n',
        cell: ({ burden }) => moneyIfAny(burden.total) || DASH,
        total: money(totals.burden),
      },
      { head: 'Cost', class: 'n', cell: ({ loaded }) => money(loaded), total: money(totals.loaded) },
      ...(status === 'draft'
        ? [
            {
              head: '',
              class: 'acts',
              cell: ({ id }: PayRunLine) => deed('payrun:removeLine', 'Remove', () => remove(id), 'sm'),
              total: '',
            },
          ]
        : []),
    ],
    empty: empty(
      'Nobody on it yet.',
      'Pick a name above. The list is searched, and it shows what each person is on so you do not have to remember.',
    ),
  })
}

/** Short remarks on a line, without which its figures might look wrong. */
function remarksOn({ worker, weeks, pay }: PayRunLine): string {
  const before = sumOf(pay.weeks, (week) => (week.overtime > 0 ? (week.before ?? 0) : 0))
  const remarks = [
    worker.kind === 'contractor' && 'contractor',
    weeks.some(({ absent }) => absent) && 'not worked',
    before > 0 && `after ${qty(before)} other hours`,
  ]
  return remarks.map((remark) => (remark ? ` · ${remark}` : '')).join('')
}

const DASH = html`<span class="dim">—</span>`

async function remove(id: number): Promise<void> {
  await api('payrun:removeLine', { id })
  await done('Taken off the view.')
}

const entryPanel = (run: PayRunView, accounts: Accounts): Markup =>
  panel(
    run.status === 'draft' ? 'What this will post' : 'What this posted',
    html`<table aria-label="The entry">${entryTable(run, accounts)}</table>
      <p class="panel-foot dim">
        ${
          run.remit === 'self'
            ? `Only the net leaves the bank. Everything withheld plus your own payroll tax sits in ${accountBy(accounts.liabilityCode)?.name ?? 'Payroll Liabilities'} until you deposit it, which is what makes the balance sheet tell you that you owe it.`
            : 'Your provider debits the net pay and every tax together, remits them, and so nothing stays on the books as a liability.'
        }
      </p>`,
  )

/** A line of the entry. Credits are negative. */
type Posted = [account: string, cents: number]

function entryTable(run: PayRunView, accounts: Accounts): Markup {
  const posted = run.entry?.lines.map(
    ({ code, name, debit_cents, credit_cents }): Posted => [`${code} ${name}`, debit_cents - credit_cents],
  )
  const lines = posted ?? entryPreview(run, accounts)
  if (!lines.length) return html`<tbody><tr><td class="dim">Nothing yet.</td></tr></tbody>`
  return html`<thead><tr><th>Account</th><th class="n">Debit</th><th class="n">Credit</th></tr></thead>
    <tbody>
      ${lines.map(([account, cents]) =>
        cents < 0
          ? html`<tr><td>\u2003${account}</td><td></td><td class="n">${money(-cents)}</td></tr>`
          : html`<tr><td>${account}</td><td class="n">${money(cents)}</td><td></td></tr>`,
      )}
    </tbody>`
}

/** The entry that a draft would post now. */
function entryPreview({ lines, totals, remit }: PayRunView, accounts: Accounts): Posted[] {
  if (!lines.length) return []
  const wages = new Map<string, number>()
  for (const { worker, pay } of lines) {
    const account = `${worker.expenseCode} ${worker.expenseName}`
    wages.set(account, (wages.get(account) ?? 0) + pay.gross)
  }
  const rest: Posted[] = [
    [named(accounts.taxesCode, 'Employer Payroll Taxes'), totals.burden],
    [`${accounts.payFromCode ?? 'Paid'}, out of the bank`, -totals.cash],
    [named(accounts.liabilityCode, 'Payroll Liabilities'), remit === 'self' ? -totals.withheld - totals.burden : 0],
  ]
  return [...wages, ...rest].filter(([, cents]) => cents !== 0)
}

const accountBy = (code: string | null) => state.accounts.find((account) => account.code === code)

function named(code: string | null, usualName: string): string {
  const account = accountBy(code)
  return account ? `${code} ${account.name}` : usualName
}

async function throwAway({ id, lines }: PayRunView): Promise<void> {
  const question = `Throw this run away, with the ${counted(lines.length, 'line')} on it?`
  if (lines.length && !(await confirmBox(question, { yes: 'Throw it away', danger: true }))) return
  await api('payrun:delete', { id })
  leave()
  toast('Thrown away. Nothing was posted.')
}

/** Asks before voiding the run, since every total that includes it will change. */
async function takeBack({ id, entry, totals }: PayRunView): Promise<void> {
  const date = dateField('Date of the reversal', entry?.mendOn, {
    hint: entry?.mendOn === entry?.entry_date && 'On the day it was posted for, it is as if it had never been.',
  })
  await form({
    title: 'Take this pay run back?',
    body: html`<p>Its entry is reversed: ${money(totals.cash)} goes back to the bank account in your books, the wages leave
        every total of the year, and the timesheet hours on it can be paid again.</p>
      ${date}
      ${note('This moves no money. What people have received already is between you and them.')}`,
    yes: 'Take it back',
    isDanger: true,
    submit: () => api('payrun:void', { id, date: date.value }),
    done: 'Taken back. Its people can be paid anew.',
  })
}
takeBack.comesTo = 'payrun:void' as const

/** Loads the run again before asking, since somebody else may have changed a rate. */
async function confirmRun(runId: number): Promise<void> {
  const { lines, payDate, remit, totals } = await api('payrun:get', { id: runId })
  if (!lines.length) throw new Error('There is nobody on this run to pay.')
  const people = new Set(lines.map(({ workerId }) => workerId)).size
  await form({
    title: 'Confirm this pay run',
    body: html`<p>Dated ${payDate}, for ${counted(people, 'person', 'people')}.</p>
      <table class="statement" aria-label="What it comes to">
        <tbody>
          ${sumLine('Gross pay', money(totals.gross))} ${sumLine('Your payroll tax on top', money(totals.burden))}
          ${remit === 'self' && sumLine('Withheld, held until you deposit it', money(totals.withheld))}
          ${sumLine('Leaving the bank', money(totals.cash), 'total')}
        </tbody>
      </table>
      ${note(
        'This posts a journal entry and cannot be edited afterwards. A posted entry is reversed, never changed. Its figures are frozen, so a rate change later will not restate it.',
      )}`,
    no: 'Not yet',
    yes: 'Post it',
    submit: () => api('payrun:post', { runId }),
    done: ({ cash, entryId }) => `Posted. ${money(cash)} out of the bank, entry ${entryId}.`,
  })
}
confirmRun.comesTo = 'payrun:post' as const
