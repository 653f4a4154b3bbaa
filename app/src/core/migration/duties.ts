/** Finds which account of a chart does what for the program, by its type and its name. */
import type { NewAccount } from '../ledger/accounts'
import type { Duties } from '../ledger/own-accounts'
import { type Purpose, USUAL, usualAccount } from '../ledger/seed-coa'
import { normalise } from '../table-files/headings'

interface Signs {
  /** Pieces of names, the surest first. */
  named: RegExp[]
  /** Pieces of names that tell of something else. */
  but?: RegExp
}

/** What customers owe and what vendors are owed has its usual number in every chart, and so needs no signs. */
const SIGNS: Record<Exclude<Purpose, 'receivables' | 'payables'>, Signs> = {
  bank: {
    named: [/checking|current account|operating/, /bank/, /^/],
    but: /petty|till|drawer|on hand|clearing|undeposited/,
  },
  inventory: { named: [/inventory/, /stock|merchandise|goods/] },
  equipment: { named: [/equipment/, /machine|tools|furniture|fixtures/, /fixed asset|vehicle|truck/], but: /depr/ },
  accumulatedDepreciation: { named: [/accum\w* dep/, /depreciation/] },
  salesTax: { named: [/sales tax/, /\b(vat|gst|hst|pst)\b/], but: /payroll/ },
  payrollLiabilities: { named: [/payroll liab/, /payroll|withh/, /wages|salar/] },
  capital: { named: [/opening bal/, /capital|contribut|invest/, /owner|stock|shares/], but: /draw|distribut|retained/ },
  retainedEarnings: { named: [/retained/, /earnings|surplus/] },
  sales: {
    named: [/^sales( income| revenue)?$/, /sales/, /income|revenue|fees/],
    but: /interest|other|disc|return|gain/,
  },
  services: { named: [/service/, /labou?r|consult|hour|fees/], but: /interest/ },
  otherIncome: { named: [/other income|misc/, /gain/, /interest/] },
  costOfSales: { named: [/cost of (goods|sales)/, /\bcogs\b/, /materials|purchases/] },
  subcontractors: { named: [/subcontract/, /contract labou?r|contractor/] },
  bankCharges: { named: [/merchant|card (fee|proc)|processing/, /bank/, /service charge/], but: /interest|payroll/ },
  badDebts: { named: [/bad debt/, /doubtful|uncollect|write ?off/] },
  wages: { named: [/wages|salar/, /payroll/], but: /tax|service|fee|processing/ },
  payrollTaxes: {
    named: [/payroll.* tax|employer/, /fica|futa|social security/, /payroll/],
    but: /service|fee|processing/,
  },
  depreciation: { named: [/depreciation/] },
}

/** What an account is told by. */
type Named = Pick<NewAccount, 'code' | 'name' | 'type' | 'cashLike'>

export const dutiesIn = (accounts: Named[]): Duties =>
  Object.fromEntries(
    Object.keys(USUAL).map((purpose) => [purpose, fitting(accounts, purpose as Purpose)?.code ?? null]),
  ) as Duties

function fitting(accounts: Named[], purpose: Purpose): Named | undefined {
  if (purpose === 'receivables' || purpose === 'payables') return numbered(accounts, purpose)
  const { type, cashLike = false } = usualAccount(purpose)
  const { named, but } = SIGNS[purpose]
  const able = accounts
    .filter((account) => account.type === type && Boolean(account.cashLike) === cashLike)
    .filter(({ name }) => !but?.test(normalise(name)))
    .sort((one, other) => depthOf(one) - depthOf(other))
  for (const sign of named) {
    // A sub-account is named behind those above it. Its own part of the name tells more than the whole.
    const own = able.filter(({ name }) => sign.test(normalise(name.split(':').at(-1) ?? '')))
    const alike = own.length > 0 ? own : able.filter(({ name }) => sign.test(normalise(name)))
    if (alike.length > 0) return numbered(alike, purpose) ?? alike[0]
  }
  return undefined
}

const numbered = (accounts: Named[], purpose: Purpose): Named | undefined =>
  accounts.find(({ code }) => code === USUAL[purpose])

const depthOf = ({ name }: Named): number => name.split(':').length
