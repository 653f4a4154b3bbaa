/** The chart of accounts, with what stands on each account, and the dialog that adds one. */
import {
  actions,
  api,
  apiIfMay,
  button,
  form,
  html,
  list,
  money,
  moneyIfAny,
  opens,
  panel,
  pill,
  read,
  screens,
  selectField,
  state,
  tagged,
  textField,
} from '../frame'
import { showLedger } from './account-ledger'
import { classesForm } from './classes'

screens.accounts = async () => {
  const trial = await api('reports:trialBalance')
  const isUnused = !trial.rows.length && (await areBooksUnused())
  const balances = new Map(trial.rows.map((row) => [row.code, row]))
  return {
    buttons: html`${isUnused && button('From QuickBooks', opens(actions.qbImportForm))}
      ${button('Classes', opens(classesForm))} ${button('New account', opens(newAccount), 'primary')}`,
    body: panel(
      '',
      list({
        label: 'Chart of accounts',
        rows: state.accounts,
        columns: [
          { head: 'Number', class: 'code', cell: (account) => account.code },
          { head: 'Name', cell: (account) => tagged(account.name, account.cash_like === 1 && pill('cash')) },
          { head: 'Type', class: 'state dim', cell: (account) => account.type },
          {
            head: 'Debit',
            class: 'n',
            cell: (account) => moneyIfAny(balances.get(account.code)?.debit),
            total: money(trial.totalDebit),
          },
          {
            head: 'Credit',
            class: 'n',
            cell: (account) => moneyIfAny(balances.get(account.code)?.credit),
            total: money(trial.totalCredit),
          },
        ],
        open: (account) => opens(showLedger, account.id),
      }),
    ),
  }
}

/** Whether a company can still come over from elsewhere. Whoever may not know is offered nothing. */
const areBooksUnused = async () => (await apiIfMay('qb:available'))?.canImport

const TYPES = [
  { value: 'expense' as const, words: 'Expense' },
  { value: 'revenue' as const, words: 'Revenue' },
  { value: 'asset' as const, words: 'Asset' },
  { value: 'liability' as const, words: 'Liability' },
  { value: 'equity' as const, words: 'Equity' },
]

const IS_MONEY = [
  { value: false, words: 'No, it is something you bought or owe' },
  { value: true, words: 'Yes, a bank account or receivable' },
]

function newAccount(): Promise<number | null> {
  const typed = {
    code: textField('Number', '', { placeholder: '6150' }),
    name: textField('Name', '', { placeholder: 'Software' }),
    type: selectField('Type', TYPES),
    cashLike: selectField('Is it money itself?', IS_MONEY),
  }
  return form({
    title: 'New account',
    body: html`<div class="row2">${typed.code} ${typed.name}</div>
      ${typed.type} ${typed.cashLike}`,
    yes: 'Create',
    submit: () => api('accounts:create', read(typed)),
    done: 'Account created.',
  })
}
newAccount.comesTo = 'accounts:create' as const
