/** Tells by the numbers and the order of a trial balance which types its accounts may have. */
import { ACCOUNT_TYPES, type AccountType, isIncome } from '../ledger/accounts'
import { kindByName } from './account-guess'
import type { TrialBalanceLine } from './exported/trial-balance-report'

const BALANCES: AccountType[] = ['asset', 'liability', 'equity']
const INCOME: AccountType[] = ['expense', 'revenue']
/** Where nothing else tells, an account is most likely income or an expense. */
const ANY: AccountType[] = [...INCOME, ...BALANCES]

/** By the first digit. The larger ones have expenses, and often other income. */
const NUMBERED: AccountType[][] = [['asset'], ['asset'], ['liability'], ['equity'], ['revenue']]

/** Where accounts stand by type, hardly any is out of place. Where they stand by name, at least a fifth are. */
const MISFITS_MAX = 0.1

/** The types that the account of each line may have, the likeliest first. */
export function possibleTypes(lines: TrialBalanceLine[]): (readonly AccountType[])[] {
  // Balances that were added up from postings have no line. What is taken for income there is gone after its year.
  if (!lines[0]?.line) return lines.map(() => ACCOUNT_TYPES)
  const known = lines.map(({ name, debit }) => kindByName(name, debit > 0)?.type)
  const digits = lines.map(({ code }) => (/^\d../.test(code) ? Number(code[0]) : null))
  // Nearly all charts number equity from 3000 on. Names tell whether this one does.
  const ofEquity = digits.filter((_, place) => known[place] === 'equity')
  const isUsual = ofEquity.filter((digit) => digit === 3).length > ofEquity.length / 2
  const end = endOfBalances(known)
  return digits.map((digit, place) => {
    if (isUsual && digit !== null) return NUMBERED[digit] ?? INCOME
    if (end === null) return ANY
    return place < end ? BALANCES : INCOME
  })
}

/**
 * Most reports have assets, liabilities and equity before income and expenses. Gives the number of those, as it fits most
 * of the known types; null where many don't fit, since the accounts are listed by name.
 */
function endOfBalances(types: (AccountType | undefined)[]): number | null {
  const known = [...types.entries()].flatMap(([place, type]) => (type ? { place, isIncome: isIncome({ type }) } : []))
  let misfits = known.filter(({ isIncome }) => !isIncome).length
  let [least, end] = [misfits, 0]
  for (const { place, isIncome } of known) {
    misfits += isIncome ? 1 : -1
    if (misfits < least) [least, end] = [misfits, place + 1]
  }
  return least > known.length * MISFITS_MAX ? null : end
}
