/** The chart of accounts with the balance of each account. */
import type { Answer } from '../../api'
import {
  actions,
  api,
  apiIfMay,
  button,
  counted,
  here,
  html,
  later,
  linky,
  list,
  type Markup,
  money,
  moneyIfAny,
  opens,
  panel,
  pill,
  redraw,
  screens,
  type state,
  tagged,
} from '../frame'
import { newAccount } from './account-form'
import { showLedger } from './account-ledger'
import { classesForm } from './classes'

const balances = later(() => api('reports:trialBalance'))

/** Whether somebody has asked for the archived accounts. They are listed after the others then. */
let isAllShown = false

screens.accounts = async () => {
  const [isUnused, all] = await Promise.all([areBooksUnused(), api('accounts:list', { includeArchived: true })])
  const inUse = all.filter(({ archived_at }) => archived_at === null)
  const archived = all.filter(({ archived_at }) => archived_at !== null)
  const showAll = here(() => {
    isAllShown = true
    return redraw()
  })
  return {
    buttons: html`${isUnused && button('From QuickBooks', opens(actions.qbImportForm))}
      ${button('Classes', opens(classesForm))} ${button('New account', opens(newAccount), 'primary')}`,
    body: balances.shown((trial) => {
      // One that still has a balance is part of the totals.
      const isListed = ({ code }: Account) => isAllShown || trial?.rows.some((row) => row.code === code)
      const hidden = archived.filter((account) => !isListed(account))
      return html`${panel('', chart([...inUse, ...archived.filter(isListed)], trial))}
        ${hidden.length > 0 && linky(`Show ${counted(hidden.length, 'archived account')}`, showAll)}`
    }),
  }
}

type Account = (typeof state.accounts)[number]

function chart(accounts: Account[], trial?: Answer<'reports:trialBalance'>): Markup {
  const byCode = new Map(trial?.rows.map((row) => [row.code, row]))
  return list({
    label: 'Chart of accounts',
    rows: accounts,
    isOver: ({ archived_at }) => archived_at !== null,
    columns: [
      { head: 'Number', class: 'code', cell: (account) => account.code },
      {
        head: 'Name',
        cell: ({ name, cash_like, archived_at }) =>
          tagged(name, archived_at ? pill('archived') : cash_like === 1 && pill('cash')),
      },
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
