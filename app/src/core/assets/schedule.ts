/**
 * Works out the depreciation of an asset month by month. The schedule is never stored: it follows from the asset's
 * record alone.
 */
import { monthEnd } from '../dates'
import { shareHalfUp } from '../ledger/money'
import type { AssetRow } from './assets'

export type Depreciable = Pick<
  AssetRow,
  | 'acquired_date'
  | 'cost_cents'
  | 'salvage_cents'
  | 'method'
  | 'life_months'
  | 'rate_bp'
  | 'charged_through'
  | 'charged_cents'
>

export interface DepreciationRow {
  /** The last day of the month, which is also the date of its entry. */
  periodEnd: string
  amount: number
  /** All depreciation so far, including this month. */
  accumulated: number
  bookValue: number
}

/** The depreciation of one month. Month 0 is the one in which the asset was acquired, which counts in full. */
export interface Charge {
  month: number
  amount: number
  accumulated: number
}

/** The declining balance may never reach the salvage value, so it stops after fifty years. */
const DECLINING_MONTHS_MAX = 600

export const depreciationSchedule = (asset: Depreciable): DepreciationRow[] =>
  chargesOf(asset).map((charge) => rowOf(asset, charge))

export const rowOf = (
  { acquired_date, cost_cents }: Depreciable,
  { month, amount, accumulated }: Charge,
): DepreciationRow => ({
  periodEnd: addMonthEnd(acquired_date, month) as string,
  amount,
  accumulated,
  bookValue: cost_cents - accumulated,
})

/** The scheduled depreciation up to a date, whether posted or not. */
export const accumulatedAt = (asset: Depreciable, date: string): number =>
  chargesOf(asset, date).at(-1)?.accumulated ?? 0

/**
 * The months with depreciation, up to a date if one is given. Depreciation from before the asset was recorded counts as
 * a single month, and the schedule continues from there.
 */
export function chargesOf(asset: Depreciable, through = LAST_DAY): Charge[] {
  const depreciable = asset.cost_cents - asset.salvage_cents
  const first = asset.charged_through ? monthEndsBetween(asset.acquired_date, asset.charged_through) : 0
  const { months, charge } = planOf(asset, depreciable, first)
  const ended = monthEndsBetween(asset.acquired_date, through)
  const until = Math.min(months, ended)
  const charges: Charge[] = []
  let accumulated = first <= ended ? (asset.charged_cents ?? 0) : 0
  if (accumulated > 0) charges.push({ month: first - 1, amount: accumulated, accumulated })
  for (let month = first; month < until && accumulated < depreciable; month++) {
    const left = depreciable - accumulated
    const amount = Math.min(charge(left, month), left)
    accumulated += amount
    if (amount > 0) charges.push({ month, amount, accumulated })
  }
  return charges
}

interface Plan {
  /** The largest number of months. */
  months: number
  charge(left: number, month: number): number
}

/** `first` is the first month that the program depreciates itself. */
function planOf(asset: Depreciable, depreciable: number, first: number): Plan {
  const { method, life_months, rate_bp, charged_cents } = asset
  if (method === 'straight_line' && life_months) {
    const instalment = shareHalfUp(depreciable, 1, life_months)
    const months = Math.max(life_months, first + 1)
    const left = depreciable - (charged_cents ?? 0)
    // If the earlier depreciation differs from the schedule, the rest is spread evenly over the remaining life.
    const isOnPlan = depreciable - left === Math.min(first * instalment, depreciable)
    const next = isOnPlan ? instalment : shareHalfUp(left, 1, months - first)
    // The last month takes the remainder from rounding.
    return { months, charge: (left, month) => (month === months - 1 ? left : next) }
  }
  if (method === 'declining_balance' && rate_bp) {
    const monthlyRate = rate_bp / 10_000 / 12
    // When the monthly amount rounds to 0, that month takes everything that is left.
    return { months: DECLINING_MONTHS_MAX, charge: (left) => Math.round(left * monthlyRate) || left }
  }
  return { months: 0, charge: () => 0 }
}

const LAST_DAY = '9999-12-31'

/** The number of a date's month, counted from the year 0. */
export const monthNumber = (date: string): number => Number(date.slice(0, 4)) * 12 + Number(date.slice(5, 7)) - 1

/** The last day of the month that comes `months` after a date's own; null beyond the year 9999. */
export function addMonthEnd(date: string, months: number): string | null {
  const number = monthNumber(date) + months
  const [year, month] = [Math.floor(number / 12), (number % 12) + 1]
  return monthEnd(`${String(year).padStart(4, '0')}-${String(month).padStart(2, '0')}`)
}

/** How many months have ended, from the month of the first date to the second date. */
export function monthEndsBetween(date: string, through: string): number {
  const hasEnded = through >= (addMonthEnd(through, 0) ?? LAST_DAY)
  return monthNumber(through) - monthNumber(date) + (hasEnded ? 1 : 0)
}
