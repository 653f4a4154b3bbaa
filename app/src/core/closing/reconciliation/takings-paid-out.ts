/** Finds the takings that a card company has paid out: those of several days in one sum, less its fee. */

import { FEE_MAX } from '../../banking/matching/adding-up'
import { dayNumber } from '../../banking/matching/movements'
import type { Moved } from '../../banking/matching/payments'
import { wordsIn } from '../../banking/matching/words'
import { type Books, rows } from '../../ledger/books'
import { sumOf } from '../../ledger/money'

/** What was paid out, and the takings that it may be, the earliest first. */
export interface PaidOut<Taken extends Moved> {
  shown: Moved
  takings: Taken[]
}

/** So many days before a payout, or fewer, the takings end that it is for. */
const DAYS_BEFORE = [1, 2, 3, 4, 5, 6, 7]

/** Which days a company pays each time is what explains most takings. `payers` have paid out several days before. */
export function paidOutFor<Taken extends Moved>(payouts: PaidOut<Taken>[], payers: string[]): PaidOut<Taken>[] {
  const ways = DAYS_BEFORE.map((days) =>
    pairedUp(
      payouts.map(({ shown, takings }) => ({
        shown,
        takings: takings.filter(({ date }) => dayNumber(shown.date) - dayNumber(date) >= days),
      })),
      payers,
    ),
  )
  const explained = (way: PaidOut<Taken>[]) => sumOf(way, ({ takings }) => takings.length)
  return ways.reduce((best, way) => (explained(way) > explained(best) ? way : best))
}

/**
 * Gives each payout its takings, and each of these to only one. Once a company has paid for several days, what else it paid was
 * for the days before, too, though somebody has not typed the takings of each, or one of them wrongly.
 */
function pairedUp<Taken extends Moved>(payouts: PaidOut<Taken>[], before: string[]): PaidOut<Taken>[] {
  const had = new Set<Taken>()
  const pairUp = (those: PaidOut<Taken>[], partOf: (left: PaidOut<Taken>) => Taken[]) =>
    those.flatMap(({ shown, takings: all }) => {
      const takings = partOf({ shown, takings: all.filter((each) => !had.has(each)) })
      for (const each of takings) had.add(each)
      return takings.length ? [{ shown, takings }] : []
    })
  const whole = pairUp(payouts, ({ shown, takings }) => lastFor(takings, shown.amount))
  const paid = new Set(whole.map(({ shown }) => shown))
  const payers = new Set([...before, ...[...paid].map(payerOf)])
  const others = payouts.filter(({ shown }) => !paid.has(shown) && payers.has(payerOf(shown)))
  return [...whole, ...pairUp(others, ({ takings }) => takings)]
}

/** The last of some takings, if several of them come to an amount and a fee. */
function lastFor<Taken extends Moved>(takings: Taken[], amount: number): Taken[] {
  let [first, sum] = [0, sumOf(takings, amountOf)]
  while (first < takings.length && sum * (1 - FEE_MAX) > amount) sum -= takings[first++]?.amount ?? 0
  const last = takings.slice(first)
  return last.length > 1 && sum >= amount ? last : []
}

const amountOf = ({ amount }: Moved): number => amount

/** The words that come with all that somebody pays. */
const payerOf = ({ description }: Pick<Moved, 'description'>): string => wordsIn(description).letters

const PAYOUTS_READ = 50

/** Who has paid out the takings of several days lately, as a person has said. */
export const payersOn = (db: Books, accountId: number): string[] =>
  rows<{ description: string }>(
    db,
    `SELECT description FROM matched_entries m JOIN bank_rows r ON r.id = row_id
     WHERE account_id = ? AND amount_cents > 0 AND is_recorded = 0
     GROUP BY r.id HAVING COUNT(*) > 1 ORDER BY r.id DESC LIMIT ?`,
    accountId,
    PAYOUTS_READ,
  ).map(payerOf)
