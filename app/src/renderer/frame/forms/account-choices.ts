/** Accounts as choices, with plain words by which people find them who have never kept books. */
import type { AccountRow } from '../../../core/ledger/accounts'
import { accountFor, plainName } from '../state'
import { byCode } from './choice-fields'
import type { Choice } from './field'

/** Whether money comes in or goes out. */
export type Way = 'in' | 'out'

interface PlainWords extends Partial<Record<Way, string>> {
  /** What the account is about, where only bookkeepers know its name. It is shown beside that. */
  about?: string
  /**
   * Further words by which it is found. Those of one way find it only where money may go that way. With "rentals", it is
   * also found by "rent", but after what is called "Rental Income".
   */
  also?: string
}

const PLAIN_WORDS: Record<string, PlainWords> = {
  'Cash in Bank': { also: 'bank', in: 'card' },
  'Petty Cash': { about: 'the till' },
  'Undeposited Funds': { about: 'what you have not taken to the bank yet' },
  'Card settlements in transit': {
    about: 'what customers pay by card',
    also: 'payout stripe square paypal',
    in: 'card',
  },
  Equipment: { about: 'what lasts for years, such as a vehicle', also: 'cars vans trucks machines houses buildings' },
  'Credit Card Payable': { about: 'what you buy with the credit card of the business' },
  Inventory: { about: 'the goods that you have: bills for them name the items' },
  'Prepaid Expenses': { about: 'what you pay before its bill is here', also: 'advances' },
  'Cost of Goods Sold': { about: 'goods, ingredients and materials', also: 'freight shipping' },
  "Owner's Capital": { about: 'what you put in yourself', in: 'my own money owner private myself' },
  "Owner's Draw": {
    about: 'what you take out for yourself, and your own income tax',
    out: 'drawings my own money owner private myself self assessment',
  },
  'Sales Tax Payable': { also: 'vat gst' },
  'Payroll Liabilities': { about: 'payroll tax that you owe', out: 'paye' },
  'Loans Payable': { about: 'what you have borrowed, such as a mortgage' },
  Sales: {
    about: 'what customers and tenants pay you',
    in: 'takings from customers income rentals',
    out: 'refunds rentals',
  },
  'Other Income': { in: 'interest insurance claim', also: 'discount' },
  'Bank Charges': { also: 'fee fees', out: 'interest' },
  'Dues and Subscriptions': { also: 'licences licenses property taxes' },
  'Office Expenses': { also: 'supplies stationery software' },
  'Repairs and Maintenance': {
    also: 'tools hardware builders painters plumbers roofs locks keys gardeners cleaning caretakers',
  },
  'Professional Fees': { also: 'accountant lawyer agents commissions' },
  'Telephone and Internet': { also: 'mobile cable tv' },
  Utilities: { also: 'electricity power gas water waste heating oil' },
  'Wages and Salaries': { also: 'salary pay staff bonuses' },
  'Travel and Meals': { also: 'petrol diesel gas fuel car van truck vehicle parking taxi' },
}

/** A customer's deposit does not go there, though many look for it by that word. */
const SELDOM = ['Undeposited Funds']

/**
 * With a `way`, the accounts of money that comes in or goes out. Seldom is a cost what comes in, or income what goes out. But
 * customers get back what they have paid twice.
 */
export const accountChoices = (accounts: readonly Listed[], way?: Way): Choice<string>[] =>
  byCode(accounts).map((choice, at) => {
    const { name = '', type } = accounts[at] ?? {}
    const words = PLAIN_WORDS[name] ?? {}
    const ofWay = way ? [words[way]] : [words.in, words.out]
    const isSeldom =
      SELDOM.includes(name) ||
      (way === 'in' && type === 'expense') ||
      (way === 'out' && type === 'revenue' && name !== 'Sales')
    return { ...choice, about: words.about, alsoFoundBy: [words.also, ...ofWay].join(' '), isSeldom }
  })

type Listed = Pick<AccountRow, 'code' | 'name'> & Partial<Pick<AccountRow, 'type'>>

/** What the list says when none of these accounts matches, such as for "flour". */
export function noneOf(accounts: readonly Choice<string>[], way?: Way): () => string {
  const usual = way === 'in' ? 'sales' : 'costOfSales'
  if (!accounts.some(({ value }) => value === accountFor(usual)?.code)) return () => 'Nothing matches'
  const what = way === 'in' ? 'What customers pay you' : 'What goes into the things that you sell'
  const others = {
    in: 'If they have paid ahead, write the invoice first. What they get back one day, such as a deposit, needs a liability account. What a vendor gives back lowers the cost that it was. ',
    out: 'If a customer’s payment came back, type their name. What else they get back needs a credit note first. ',
  }
  return () =>
    `Nothing matches. ${what} is ${plainName(usual)}. ${way ? others[way] : ''}Empty the field to see all accounts, or add one under Chart of accounts.`
}
