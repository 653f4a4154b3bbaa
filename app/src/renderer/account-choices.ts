/** Accounts as choices, with plain words by which people find them who have never kept books. */
import { byCode } from './choice-fields'
import type { Choice } from './field'
import { accountFor, plainName } from './state'

/** What the names are about that only bookkeepers use. */
const ABOUT: Record<string, string> = {
  'Cost of Goods Sold': 'goods, ingredients and materials',
  "Owner's Capital": 'what you put in yourself',
  "Owner's Draw": 'what you take out for yourself',
  'Loans Payable': 'a loan that comes in or is paid back',
}

export const accountChoices = (accounts: readonly { code: string; name: string }[]): Choice<string>[] =>
  byCode(accounts).map((choice, at) => ({ ...choice, about: ABOUT[accounts[at]?.name ?? ''] }))

/** What the list says when none of these accounts matches, such as for "flour". */
export const noneOf = (accounts: readonly Choice<string>[]) => (): string =>
  accounts.some(({ value }) => value === accountFor('costOfSales')?.code)
    ? `Nothing matches. What goes into the things that you sell is ${plainName('costOfSales')}.`
    : 'Nothing matches'
