/** Guesses the type of an account that has a balance but is on no list of accounts. */
import { normalise } from '../table-files/headings'
import type { PostedKind } from './account-types'

/**
 * Names of the accounts for all receivables or all payables. They have to match as a whole: an account such as
 * "Employee loans receivable" is another.
 */
const CONTROL: [name: RegExp, kind: PostedKind][] = [
  [/^(a ?r|((trade )?accounts? )?receivables?( a r)?)$/, { type: 'asset', band: 1200, role: 'ar' }],
  [/^(a ?p|((trade )?accounts? )?payables?( a p)?)$/, { type: 'liability', band: 2000, role: 'ap' }],
]

/** Parts of names. The first match decides. */
const PIECES: [pieces: RegExp, kind: PostedKind][] = [
  // Before "bank": "Bank charges" is an expense.
  [/charges/, { type: 'expense', band: 6000 }],
  [/sales tax|\b(vat|gst|hst)\b/, { type: 'liability', band: 2200 }],
  [/receivable/, { type: 'asset', band: 1250 }],
  [/payable/, { type: 'liability', band: 2300 }],
  [/bank|checking|savings|cash/, { type: 'asset', band: 1000, cashLike: true }],
  [/loan|note|mortgage|liabilit|credit card/, { type: 'liability', band: 2300 }],
  [/equity|capital|retained|draw|owner/, { type: 'equity', band: 3000 }],
  [/income|sales|revenue|fees/, { type: 'revenue', band: 4000 }],
  [/cost of goods|cogs|materials|subcontract/, { type: 'expense', band: 5000 }],
  [/expense|\brent(al|s)?\b|wages|salar|insurance|fuel|utilit|supplies|repair/, { type: 'expense', band: 6000 }],
]

/**
 * Guesses by the name, and else by the side of the balance. A trial balance lists assets, liabilities and equity first,
 * so accounts after equity are income or expenses, whatever they are called.
 */
export function guessTypeFromName(name: string, isDebit: boolean, isBehindEquity = false): PostedKind {
  const words = normalise(name.replace(/\d/g, ' '))
  const text = name.toLowerCase().replace(/\s+/g, ' ')
  const [, kind] = CONTROL.find(([whole]) => whole.test(words)) ?? PIECES.find(([pieces]) => pieces.test(text)) ?? []
  if (kind) return kind
  if (isBehindEquity) return isDebit ? { type: 'expense', band: 6000 } : { type: 'revenue', band: 4000 }
  return isDebit ? { type: 'asset', band: 1700 } : { type: 'liability', band: 2300 }
}
