/** What the window knows for as long as the page lives. */
import type { Answer } from '../api'
import { today } from '../core/dates'
import type { AccountType } from '../core/ledger/accounts'
import type { Duty } from '../core/ledger/own-accounts'
import { api } from './bridge'
import type { ScreenKey } from './screens'

interface State {
  company: Answer<'company:current'>
  screen: ScreenKey
  /** In the order of their codes, without those that are archived. */
  accounts: Answer<'accounts:list'>
  /** The person signed in; null when nobody is, or when the books are not shared. */
  me: { username: string; name: string; role: string } | null
  /** The address of the computer that has the books, when this one has joined it. */
  host: string | null
}

export const state: State = { company: null, screen: 'dashboard', accounts: [], me: null, host: null }

/** The computer that has the books, in a sentence: "nothing leaves …". */
export const booksComputer = (): string => (state.host ? `the computer at ${state.host}` : 'this computer')

/** The day that a new entry most likely has: today, or the last one that an accountant's copy takes. */
export function entryDay(): string {
  const lastDay = state.company?.dividingDate
  return lastDay && lastDay < today() ? lastDay : today()
}

export const accountsOf = (...types: AccountType[]): State['accounts'] =>
  state.accounts.filter(({ type }) => types.includes(type))

/** Where money can be paid in and out. */
export const bankAccounts = (): State['accounts'] => accountsOf('asset').filter((account) => account.cash_like)

/** The account that does something here, if there is one yet. */
export const accountFor = (duty: Duty): State['accounts'][number] | undefined =>
  state.accounts.find(({ does }) => does.includes(duty))

/** Its number and name; those that it will most likely get where it is only made when it is first needed. */
export function nameFor(duty: Duty, usual: string): string {
  const account = accountFor(duty)
  return account ? `${account.code} ${account.name}` : usual
}

/** The bank account that money is paid in and out of when nobody names another. */
export const usualBank = (): State['accounts'][number] | undefined =>
  bankAccounts().find(({ does }) => does.includes('bank')) ?? bankAccounts()[0]

/** Reads the account list again. The frame does so whenever it draws. */
export async function refreshAccounts(): Promise<void> {
  state.accounts = await api('accounts:list')
}
