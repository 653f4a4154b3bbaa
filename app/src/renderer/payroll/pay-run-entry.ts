/** The entry of a pay run: the posted one, or for a draft the one that it would post now. */
import type { Answer } from '../../api'
import type { Duty } from '../../core/ledger/seed-coa'
import type { PayRunView } from '../../core/payroll/run-view'
import { html, type Markup, money, panel, plainName, state } from '../frame'

type Accounts = Answer<'payroll:accounts'>

export const entryPanel = (run: PayRunView, accounts: Accounts): Markup =>
  panel(
    run.status === 'draft' ? 'What this will post' : 'What this posted',
    html`<table aria-label="The entry">${entryTable(run, accounts)}</table>
      <p class="panel-foot dim">
        ${
          run.remit === 'self'
            ? `Only the net leaves the bank. Everything withheld plus your own payroll tax sits in ${accountBy(accounts.liabilityCode)?.name ?? plainName('payrollLiabilities')} until you deposit it, which is what makes the balance sheet tell you that you owe it.`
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
    [named(accounts.taxesCode, 'payrollTaxes'), totals.burden],
    [`${accounts.payFromCode ?? 'Paid'}, out of the bank`, -totals.cash],
    [named(accounts.liabilityCode, 'payrollLiabilities'), remit === 'self' ? -totals.withheld - totals.burden : 0],
  ]
  return [...wages, ...rest].filter(([, cents]) => cents !== 0)
}

const accountBy = (code: string | null) => state.accounts.find((account) => account.code === code)

function named(code: string | null, duty: Duty): string {
  const account = accountBy(code)
  return account ? `${code} ${account.name}` : plainName(duty)
}
