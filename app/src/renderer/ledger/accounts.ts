/** The chart of accounts, with what stands on each account, and the dialog that adds one. */
import {
  api,
  drawList,
  field,
  finishOn,
  html,
  modal,
  money,
  moneyIfAny,
  need,
  newPage,
  onClick,
  pill,
  refreshAccounts,
  run,
  screens,
  select,
  state,
  textInput,
  value,
} from '../frame'
import { showLedger } from './account-ledger'
import { classesForm } from './classes'
import { tagged } from './tagged'

screens.accounts = async () => {
  const page = newPage()
  const trial = await api('reports:trialBalance')
  const balances = new Map(trial.rows.map((row) => [row.code, row]))
  page.draw(
    html`<section class="panel" id="chart"></section>`,
    html`<button class="btn" id="openClasses">Classes</button>
      <button class="btn primary" id="newAccount">New account</button>`,
  )
  onClick('#openClasses', classesForm)
  onClick('#newAccount', newAccount)
  drawList(need('#chart'), {
    label: 'Chart of accounts',
    rows: state.accounts,
    columns: [
      { head: 'Number', class: 'code', cell: (account) => account.code },
      { head: 'Name', cell: (account) => tagged(account.name, account.cash_like === 1 && pill('cash')) },
      { head: 'Type', class: 'dim', width: '110px', cell: (account) => account.type },
      { head: 'Debit', class: 'n', cell: (account) => moneyIfAny(balances.get(account.code)?.debit) },
      { head: 'Credit', class: 'n', cell: (account) => moneyIfAny(balances.get(account.code)?.credit) },
    ],
    foot: html`<tr>
      <td colspan="3">Total</td>
      <td class="n">${money(trial.totalDebit)}</td>
      <td class="n">${money(trial.totalCredit)}</td>
    </tr>`,
    open: (account) => showLedger(account.id),
  })
}

const TYPES = [
  { value: 'expense', words: 'Expense' },
  { value: 'revenue', words: 'Revenue' },
  { value: 'asset', words: 'Asset' },
  { value: 'liability', words: 'Liability' },
  { value: 'equity', words: 'Equity' },
] as const

function newAccount(): void {
  modal(
    'New account',
    html`<div class="row2">
        ${field('Number', textInput('acCode', '', { placeholder: '6150' }))}
        ${field('Name', textInput('acName', '', { placeholder: 'Software' }))}
      </div>
      <div class="row2">
        ${field('Type', select('acType', TYPES))}
        ${field(
          'Is it money itself?',
          select('acCash', [
            { value: 'no', words: 'No, it is something you bought or owe' },
            { value: 'yes', words: 'Yes, a bank account or receivable' },
          ]),
        )}
      </div>`,
    html`<button class="btn" data-close>Cancel</button><button class="btn primary" id="acCreate">Create</button>`,
  )
  onClick('#acCreate', async () => {
    await run('accounts:create', {
      code: value('#acCode'),
      name: value('#acName'),
      type: value('#acType') as (typeof TYPES)[number]['value'],
      cashLike: value('#acCash') === 'yes',
    })
    await refreshAccounts()
    finishOn('accounts', 'Account created.')
  })
}
