/** Finds the payments that were taken to the bank together, by their sum. */
import { addDays } from '../dates'
import { groupedBy } from '../grouping'
import { sumOf } from '../ledger/money'
import type { HeldPayment } from '../sales/undeposited'
import type { Movement } from './counterparts'

/** Up to this many payments, every combination is tried. Among more, only payments that followed each other are. */
const TRIED_MAX = 12

/** The payments that add up to an amount, or null. */
export const slipOf = (held: HeldPayment[], { amount }: Pick<Movement, 'amount'>): HeldPayment[] | null =>
  inARow(held, amount) ?? (held.length <= TRIED_MAX ? anyOf(held, amount) : null)

function inARow(held: HeldPayment[], amount: number): HeldPayment[] | null {
  let [first, sum] = [0, 0]
  for (const [last, { amount_cents }] of held.entries()) {
    sum += amount_cents
    while (sum > amount) sum -= held[first++]?.amount_cents ?? 0
    if (sum === amount) return held.slice(first, last + 1)
  }
  return null
}

function anyOf([first, ...others]: HeldPayment[], amount: number): HeldPayment[] | null {
  if (amount === 0) return []
  if (!first || amount < 0) return null
  const rest = anyOf(others, amount - first.amount_cents)
  return rest ? [first, ...rest] : anyOf(others, amount)
}

/** The largest share of a payment that a card company keeps back. */
const KEPT_MAX = 0.1

/** Within how many days a card company pays out. */
const PAYOUT_DAYS = 14

/** Nothing is kept back from these. */
const PAID_WHOLE = /\b(check|cheque|cash)\b/i

/** The card payments that a payout may be, less a fee: one, or those of days that followed each other; or null. */
export function payoutOf(held: HeldPayment[], { amount, date }: Movement): HeldPayment[] | null {
  const since = addDays(date, -PAYOUT_DAYS) ?? date
  const recent = held.filter(({ paid_date, method }) => paid_date >= since && !PAID_WHOLE.test(method))
  const days = [...groupedBy(recent, ({ paid_date }) => paid_date).values()]
  // First the payments of each day, then those of two days that followed each other, and so on.
  const together = days.flatMap((_, more) =>
    days.slice(more).map((_, from) => days.slice(from, from + more + 1).flat()),
  )
  const isPayout = (payments: HeldPayment[]) => {
    const sum = totalOf(payments)
    return sum > amount && sum * (1 - KEPT_MAX) <= amount
  }
  return [...recent.map((payment) => [payment]), ...together].find(isPayout) ?? null
}

export const totalOf = (payments: HeldPayment[]): number => sumOf(payments, ({ amount_cents }) => amount_cents)
