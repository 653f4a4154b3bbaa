/** The chart of accounts, with what stands on each account, and the dialog that adds one. */
import {
  actions,
  api,
  apiIfMay,
  button,
  html,
  list,
  money,
  moneyIfAny,
  opens,
  panel,
  pill,
  screens,
  state,
  tagged,
} from '../frame'
import { newAccount } from './account-form'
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
