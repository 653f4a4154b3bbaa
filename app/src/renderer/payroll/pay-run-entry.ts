/** The entry of a pay run: the posted one, or for a draft the one that it would post now. */
import type { Answer } from '../../api'
import type { Duty } from '../../core/ledger/seed-coa'
import type { PayRunView, Posting } from '../../core/payroll/pay/run-view'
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

function entryTable({ entry, postings }: PayRunView, accounts: Accounts): Markup {
  const lines =
    entry?.lines.map(
      ({ code, name, debit_cents, credit_cents }): Posted => [`${code} ${name}`, debit_cents - credit_cents],
    ) ?? postings.map(({ account, cents }): Posted => [wordsFor(account, accounts), cents])
  if (!lines.length) return html`<tbody><tr><td class="dim">Nothing yet.</td></tr></tbody>`
  return html`<thead><tr><th>Account</th><th class="n">Debit</th><th class="n">Credit</th></tr></thead>
    <tbody>
      ${lines
        .filter(([, cents]) => cents !== 0)
        .map(([account, cents]) =>
          cents < 0
            ? html`<tr><td>\u2003${account}</td><td></td><td class="n">${money(-cents)}</td></tr>`
            : html`<tr><td>${account}</td><td class="n">${money(cents)}</td><td></td></tr>`,
        )}
    </tbody>`
}

function wordsFor(account: Posting['account'], accounts: Accounts): string {
  if (typeof account === 'object') return account.words
  if (account === 'payFromCode') return `${accounts.payFromCode ?? 'Paid'}, out of the bank`
  return named(accounts[account], account === 'taxesCode' ? 'payrollTaxes' : 'payrollLiabilities')
}

const accountBy = (code: string | null) => state.accounts.find((account) => account.code === code)

function named(code: string | null, duty: Duty): string {
  const account = accountBy(code)
  return account ? `${code} ${account.name}` : plainName(duty)
}
