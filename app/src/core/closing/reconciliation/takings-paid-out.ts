/** Finds the takings that a card company has paid out: those of several days in one sum, less its fee. */
import type { Moved } from '../../banking/matching/payments'
import { paidOutAs, payerOf } from '../../banking/matching/takings'

/** What was paid out, and the takings that it may be, the earliest first. */
export interface PaidOut<Taken extends Moved> {
  shown: Moved
  takings: Taken[]
}

/**
 * Gives each payout its takings, and each of these to only one. Once a company has paid for several days, what else it paid was
 * for the days before, too, though somebody has not typed the takings of each, or one of them wrongly. `payers` have done that
 * before.
 */
export function paidOutFor<Taken extends Moved>(payouts: PaidOut<Taken>[], payers: string[]): PaidOut<Taken>[] {
  const had = new Set<Taken>()
  const pairUp = (those: PaidOut<Taken>[], partOf: (left: PaidOut<Taken>) => Taken[]) =>
    those.flatMap(({ shown, takings: all }) => {
      const takings = partOf({ shown, takings: all.filter((each) => !had.has(each) && each.date < shown.date) })
      for (const each of takings) had.add(each)
      return takings.length ? [{ shown, takings }] : []
    })
  const whole = pairUp(payouts, ({ shown, takings }) => {
    const typed = takings.map((taking) => ({ ...taking, taking, day: taking.date, name: taking.description }))
    return paidOutAs(typed, shown).map(({ taking }) => taking)
  })
  const paid = new Set(whole.map(({ shown }) => shown))
  const known = new Set([...payers, ...[...paid].map(payerOf)])
  const others = payouts.filter(({ shown }) => !paid.has(shown) && known.has(payerOf(shown)))
  return [...whole, ...pairUp(others, ({ takings }) => takings)]
}
