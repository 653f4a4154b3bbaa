/** Finds the takings that a card company has paid out: those of several days in one sum, less its fee. */
import { paidOutAs } from '../../banking/matching/kept-back'
import type { Moved } from '../../banking/matching/payments'
import { wordsIn } from '../../banking/matching/words'
import { type Books, rows } from '../../ledger/books'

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
