/** The chart of accounts with the balance of each account. */
import type { Answer } from '../../api'
import {
  actions,
  api,
  apiIfMay,
  button,
  html,
  later,
  list,
  type Markup,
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

const balances = later(() => api('reports:trialBalance'))

screens.accounts = async () => {
  const isUnused = await areBooksUnused()
  return {
    buttons: html`${isUnused && button('From QuickBooks', opens(actions.qbImportForm))}
      ${button('Classes', opens(classesForm))} ${button('New account', opens(newAccount), 'primary')}`,
    body: panel('', balances.shown(chart)),
  }
}

function chart(trial?: Answer<'reports:trialBalance'>): Markup {
  const byCode = new Map(trial?.rows.map((row) => [row.code, row]))
  return list({
    label: 'Chart of accounts',
    rows: state.accounts,
    columns: [
      { head: 'Number', class: 'code', cell: (account) => account.code },
      { head: 'Name', cell: (account) => tagged(account.name, account.cash_like === 1 && pill('cash')) },
      { head: 'Type', class: 'state dim', cell: (account) => account.type },
      {
        head: 'Debit',
        class: 'n',
        cell: (account) => moneyIfAny(byCode.get(account.code)?.debit),
        total: trial ? money(trial.totalDebit) : ' ',
      },
      {
        head: 'Credit',
        class: 'n',
        cell: (account) => moneyIfAny(byCode.get(account.code)?.credit),
        total: trial ? money(trial.totalCredit) : ' ',
      },
    ],
    open: (account) => opens(showLedger, account.id),
  })
}

/** Whether a company can still be imported from another program. False for people who may not ask that. */
const areBooksUnused = async () => (await apiIfMay('qb:available'))?.canImport
