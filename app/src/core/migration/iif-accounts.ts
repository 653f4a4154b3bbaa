/** Matches account names in an IIF file to the accounts of the company. */
import { textOf } from '../input'
import type { Books } from '../ledger/books'
import { type AccountAtWork, chartWithDuties } from '../ledger/own-accounts'
import type { Purpose } from '../ledger/seed-coa'

/** The account numbers that a person has chosen for names in a file. */
export type AccountMap = Record<string, string>

/** The form in which names are compared: their letters and digits, of any script. A name without any stays as it is. */
export const keyOf = (name: string): string => lettersOf(name) || name.trim()

const lettersOf = (name: string): string =>
  name
    .normalize('NFKC')
    .toLowerCase()
    .replace(/[^\p{L}\p{M}\p{N}]+/gu, ' ')
    .trim()

/** Names of accounts that every QuickBooks file has, and the purpose of the account here, whatever it is called. */
const ALIASES: Record<string, Purpose> = {
  'accounts receivable': 'receivables',
  'accounts receivable a r': 'receivables',
  'a r': 'receivables',
  'accounts payable': 'payables',
  'accounts payable a p': 'payables',
  'a p': 'payables',
  'sales tax payable': 'salesTax',
}

/** Makes the function that finds the account for a name, or null when nothing tells it. */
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
  // Names without letters or digits cannot be matched.
  byName.delete('')
  const chosen = new Map(Object.entries(accountMap).map(([name, code]) => [keyOf(name), textOf(code)]))

  function find(name: string): AccountAtWork | undefined {
    if (!name) return undefined
    const choice = chosen.get(keyOf(name))
    if (choice !== undefined) return byCode.get(choice)
    // A sub-account follows its parents, as in "Vehicles:Truck", and a numbered account follows its number.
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
