/** What the window knows for as long as the page lives. */
import type { Answer } from '../api'
import type { AccountType } from '../core/ledger/accounts'
import { api } from './bridge'
import type { ScreenKey } from './screens'

interface State {
  company: Answer<'company:current'>
  screen: ScreenKey
  /** In the order of their codes, without those that are archived. */
  accounts: Answer<'accounts:list'>
  /** The person signed in; null when nobody is, or when the books are not shared. */
  me: { username: string; name: string; role: string } | null
}

export const state: State = { company: null, screen: 'dashboard', accounts: [], me: null }

export const accountsOf = (...types: AccountType[]): State['accounts'] =>
  state.accounts.filter(({ type }) => types.includes(type))

/** Where money can be paid in and out. */
export const bankAccounts = (): State['accounts'] => accountsOf('asset').filter((account) => account.cash_like)

/** Reads the account list again. The frame does so whenever it draws. */
export async function refreshAccounts(): Promise<void> {
  state.accounts = await api('accounts:list')
}
