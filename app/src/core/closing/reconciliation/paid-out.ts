/** Finds the takings that a card company has paid out: those of several days in one sum, less its fee. */
import type { Moved } from '../../banking/booked-twice/payments'
import { words } from '../../banking/matching/merchant-words'
import { dayNumber } from '../../banking/matching/movements'
import { sumOf } from '../../ledger/money'

/** The most that a card company keeps back. */
export const FEE_MAX = 0.05

/** What was paid out, and the takings that it may be, the earliest first. */
export interface PaidOut<Taken extends Moved> {
  shown: Moved
  takings: Taken[]
}

/** So many days before a payout, or fewer, the takings end that it is for. */
const DAYS_BEFORE = [1, 2, 3, 4, 5, 6, 7]

/** Which days a company pays each time is what explains most takings. */
export function paidOutFor<Taken extends Moved>(payouts: PaidOut<Taken>[]): PaidOut<Taken>[] {
  const ways = DAYS_BEFORE.map((days) =>
    pairedUp(
      payouts.map(({ shown, takings }) => ({
        shown,
        takings: takings.filter(({ date }) => dayNumber(shown.date) - dayNumber(date) >= days),
      })),
    ),
  )
  const explained = (way: PaidOut<Taken>[]) => sumOf(way, ({ takings }) => takings.length)
  return ways.reduce((best, way) => (explained(way) > explained(best) ? way : best))
}

/**
 * Gives each payout its takings, and each of these to only one. Once a company has paid for several days, what else it paid was
 * for the days before, too, though somebody has not typed the takings of each.
 */
function pairedUp<Taken extends Moved>(payouts: PaidOut<Taken>[]): PaidOut<Taken>[] {
  const had = new Set<Taken>()
  const pairUp = (those: PaidOut<Taken>[], partOf: (left: PaidOut<Taken>) => Taken[]) =>
    those.flatMap(({ shown, takings: all }) => {
      const takings = partOf({ shown, takings: all.filter((each) => !had.has(each)) })
      for (const each of takings) had.add(each)
      return takings.length ? [{ shown, takings }] : []
    })
  const whole = pairUp(payouts, lessFee)
  const [paid, payers] = [new Set(whole.map(({ shown }) => shown)), new Set(whole.map(({ shown }) => payerOf(shown)))]
  const others = payouts.filter(({ shown }) => !paid.has(shown) && payers.has(payerOf(shown)))
  return [...whole, ...pairUp(others, ({ shown, takings }) => (centsOf(takings) < shown.amount ? takings : []))]
}

/** The takings of the last days, if they come to what was paid out and a fee. */
function lessFee<Taken extends Moved>({ shown: { amount }, takings }: PaidOut<Taken>): Taken[] {
  const several = takings.slice(0, -1).map((_, first) => takings.slice(first))
  return several.find((days) => centsOf(days) >= amount && centsOf(days) * (1 - FEE_MAX) <= amount) ?? []
}

const centsOf = (takings: Moved[]): number => sumOf(takings, ({ amount }) => amount)

/** The words that come with all that somebody pays. */
const payerOf = ({ description }: Moved): string =>
  words(description)
    .filter((word) => !/\d/.test(word))
    .join(' ')
