/** What the window knows for as long as the page lives. */
import type { Answer } from '../api'
import { api } from './bridge'
import type { ScreenKey } from './screens'

interface State {
  company: Answer<'company:current'>
  screen: ScreenKey
  accounts: Answer<'accounts:list'>
  /** The person signed in; null when nobody is, or when the books are not shared. */
  me: { name: string; role: string } | null
}

export const state: State = { company: null, screen: 'dashboard', accounts: [], me: null }

/** Reads the account list again. Whoever adds or changes accounts calls it. */
export async function refreshAccounts(): Promise<void> {
  state.accounts = await api('accounts:list')
}
