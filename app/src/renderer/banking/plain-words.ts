/** The accounts that a bank row can go to, so that people find them who have never kept books. */
import { byCode, type Choice, plainName, state } from '../frame'

/** What the names are about that only bookkeepers use. */
const ABOUT: Record<string, string> = {
  'Cost of Goods Sold': 'goods, ingredients and materials',
  "Owner's Capital": 'what you put in yourself',
  "Owner's Draw": 'what you take out for yourself',
  'Loans Payable': 'a loan that comes in or is paid back',
}

export const accountsInPlainWords = (): Choice<string>[] =>
  state.accounts.flatMap((account) => byCode([account]).map((choice) => ({ ...choice, about: ABOUT[account.name] })))

export const noSuchAccount = (): string =>
  `Nothing matches. What goes into the things that you sell is ${plainName('costOfSales')}.`
