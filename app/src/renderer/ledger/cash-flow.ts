/** The cash flow statement, which explains how the profit differs from the change in money. */

import type { Period } from '../../core/ledger/ranges'
import type { CashFlowReport } from '../../core/ledger/reporting/cashflow'
import {
  acct,
  api,
  button,
  here,
  html,
  type Markup,
  modal,
  money,
  note,
  part,
  periodFields,
  read,
  sumLine,
} from '../frame'
import { moneyOfOldBooks } from './old-books'

export const cashFlowForm = ({ from, to }: Period): Promise<void> => {
  const period = periodFields(from, to)
  const report = part(async () => {
    const dates = read(period)
    const [cashFlow, oldBooks] = await Promise.all([api('reports:cashFlow', dates), moneyOfOldBooks(dates)])
    return html`${oldBooks} ${statement(cashFlow)} ${doubts(cashFlow)} ${explanation(cashFlow)}`
  })
  return modal(() => ({
    title: 'Where the money went',
    body: html`<div class="row2">${period.from} ${period.to}</div>${report}`,
    buttons: button('Run it', here(report.refresh), 'primary'),
  }))
}
cashFlowForm.comesTo = 'reports:cashFlow' as const

const line = (words: string, amountCents: number, kind?: 'dim' | 'total'): Markup =>
  sumLine(words, acct(amountCents), kind)

function statement(report: CashFlowReport): Markup {
  const { depreciation, cash } = report
  return html`<table class="statement" aria-label="Statement of cash flows">
    <tbody>
      ${line('Net income', report.netIncome)}
      ${depreciation !== 0 && line('Add back depreciation (an expense that moved no money)', depreciation, 'dim')}
      ${report.operatingRows.map((row) => line(row.label, row.cash, 'dim'))}
      ${line('Cash from trading', report.operating, 'total')}
      ${section('Investing', report.investingRows, report.investing)}
      ${section('Financing', report.financingRows, report.financing)}
    </tbody>
    <tfoot>
      ${line('Change in the bank', report.netChange)}
      ${line('Opening balance', cash.opening, 'dim')} ${line('Closing balance', cash.closing, 'dim')}
    </tfoot>
  </table>`
}

const section = (words: 'Investing' | 'Financing', rows: { name: string; cash: number }[], total: number) =>
  rows.length > 0 &&
  html`<tr class="group dim"><th colspan="2">${words}</th></tr>
    ${rows.map((row) => line(row.name, row.cash, 'dim'))}
    ${line(`Cash from ${words.toLowerCase()}`, total, 'total')}`

const named = (accounts: { code: string; name: string }[]) => accounts.map(({ code, name }) => `${code} ${name}`)

function doubts({ reconciles, difference, unsure }: CashFlowReport): Markup {
  const isOne = unsure.length === 1
  return html`${
    !reconciles &&
    note(
      html`<b>This does not reconcile, by ${money(Math.abs(difference))}.</b>
        That cannot happen from anything you did. It means a bug in this report. Please say so.`,
      'bad',
    )
  }
  ${
    unsure.length > 0 &&
    note(
      html`<b>${isOne ? '1 account is' : `${unsure.length} accounts are`} numbered outside the usual blocks</b>, so where
        ${isOne ? 'it was' : 'they were'} put is a guess:
        ${unsure.map(({ code, name, section }) => `${code} ${name} → ${section}`).join(', ')}.
        Renumbering ${isOne ? 'it' : 'them'} into the right block fixes this.`,
      'warn',
    )
  }`
}

const explanation = ({ cash }: CashFlowReport): Markup =>
  html`${note(
    html`<b>How this is worked out.</b> Cash accounts are those marked as money itself. Equipment and any other asset
      from 1500 up is investing; loans from 2700 up and all equity are financing; receivables, stock, payables, cards and
      tax are trading. The bottom line always equals the movement in the bank by construction, so it is not a check. What matters
      is that each account is in the right section, which is why they are all listed above.`,
  )}
  <p class="dim">Cash: ${named(cash.accounts).join(', ') || 'none found'}</p>`
