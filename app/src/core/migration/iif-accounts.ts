/** Matches the names in an IIF file to the accounts of the company. */
import { textOf } from '../input'
import type { Books } from '../ledger/books'
import { type AccountAtWork, chartWithDuties } from '../ledger/own-accounts'
import type { Purpose } from '../ledger/seed-coa'

/** The codes of accounts by the names that a file has for them, as a person has chosen them. */
export type AccountMap = Record<string, string>

/** What names are matched by: their letters and digits, of any script. A name without any stands for itself. */
export const keyOf = (name: string): string => lettersOf(name) || name.trim()

const lettersOf = (name: string): string =>
  name
    .normalize('NFKC')
    .toLowerCase()
    .replace(/[^\p{L}\p{M}\p{N}]+/gu, ' ')
    .trim()

/** The accounts that every QuickBooks file has, under whatever name they have here. */
const ALIASES: Record<string, Purpose> = {
  'accounts receivable': 'receivables',
  'accounts receivable a r': 'receivables',
  'a r': 'receivables',
  'accounts payable': 'payables',
  'accounts payable a p': 'payables',
  'a p': 'payables',
  'sales tax payable': 'salesTax',
}

/** Gives the function that finds the account of a name, or null when nothing says which it is. */
export function accountMatcher(db: Books, accountMap: AccountMap): (name: string) => AccountAtWork | null {
  const accounts = chartWithDuties(db)
  const byCode = new Map(accounts.map((account) => [account.code, account]))
  const byName = new Map([
    ...Object.entries(ALIASES).map(
      ([name, purpose]) => [name, accounts.find(({ does }) => does.includes(purpose))] as const,
    ),
    ...accounts.map((account) => [lettersOf(`${account.code} ${account.name}`), account] as const),
    ...accounts.map((account) => [lettersOf(account.name), account] as const),
  ])
  // A name without letters says nothing.
  byName.delete('')
  const chosen = new Map(Object.entries(accountMap).map(([name, code]) => [keyOf(name), textOf(code)]))

  function find(name: string): AccountAtWork | undefined {
    if (!name) return undefined
    const choice = chosen.get(keyOf(name))
    if (choice !== undefined) return byCode.get(choice)
    // A sub-account is written behind those above it, and a numbered one behind its number.
    const [last = ''] = name.split(':').slice(-1)
    const [number = ''] = /^\d{3,6}\b/.exec(last.trim()) ?? []
    const [whole, part] = [lettersOf(name), lettersOf(last)]
    return byCode.get(name) ?? byName.get(whole) ?? byName.get(part) ?? byCode.get(number)
  }
  const found = new Map<string, AccountAtWork | null>()
  return (name) => {
    if (!found.has(name)) found.set(name, find(name) ?? null)
    return found.get(name) ?? null
  }
}
