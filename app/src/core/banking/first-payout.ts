/**
 * Finds what a card company has paid out soon after the books began. What was earned before is no income of theirs: it belongs to
 * what the business began with. Often one payout has days from before and after.
 */
import { addDays } from '../dates'
import { groupedBy } from '../grouping'
import { type Books, rows } from '../ledger/books'
import { plainMoney, sumOf } from '../ledger/money'
import { expectedFor } from '../ledger/own-accounts'
import { earlierThrough } from './beginnings'
import { mayPayTakings, typedTakings } from './belonging/belonging'
import type { Counterpart } from './matching/counterparts'
import { isNear } from './matching/kept-back'
import type { Movement } from './matching/movements'
import { PAYOUT_DAYS, payerOf } from './matching/takings'

export interface FirstPayout {
  /** What the books have of it, from their first day on. */
  takings: Counterpart[]
  /** What came in before. */
  earlier: number
}

/** What a row may be of that, by the last of the days that it paid. */
export function firstPayoutIn(db: Books, row: Movement): FirstPayout[] {
  const { amount, accountId, accountType, date } = row
  const earlier = accountType === 'asset' && mayPayTakings(row) ? earlierThrough(db, accountId) : null
  if (!earlier || date > earlier.through) return []
  const soon = { ...row, date: addDays(date, PAYOUT_DAYS) }
  const typed = typedTakings(db, [row, soon]).filter(({ day, isSomebody }) => day > earlier.began && !isSomebody)
  const days = [...groupedBy(typed, ({ day }) => day).values()].filter(([{ day }]) => day < date)
  const others = typed.length ? nextPayouts(db, row) : []
  const ofFirstDay = sumOf(days[0] ?? [], (each) => each.amount)
  const allBefore = days.length ? others.some((next) => isNear(ofFirstDay, next)) : others.length > 0
  const withDays = days.flatMap((_, at) => {
    const takings = days.slice(0, at + 1).flat()
    const rest = amount - sumOf(takings, (each) => each.amount)
    return rest > 0 ? [{ takings, earlier: rest }] : []
  })
  return [...(allBefore ? [{ takings: [], earlier: amount }] : []), ...withDays]
}

/** What whoever has sent a row sends soon after it, as card companies do. */
const nextPayouts = (db: Books, row: Movement): Pick<Movement, 'amount' | 'description'>[] =>
  rows<Pick<Movement, 'amount' | 'description'>>(
    db,
    `SELECT amount_cents AS amount, description FROM bank_rows
     WHERE account_id = @accountId AND amount_cents > 0 AND txn_date > @date AND txn_date <= date(@date, '${PAYOUT_DAYS} days')`,
    { accountId: row.accountId, date: row.date },
  ).filter((next) => payerOf(next) === payerOf(row))

/** Asks about income that was earned before the books began. */
export function earnedEarlier(db: Books, row: Movement): string | null {
  const [first] = firstPayoutIn(db, row)
  if (!first) return null
  if (first.takings.length) {
    const known = plainMoney(sumOf(first.takings, ({ amount }) => amount))
    return `If this pays out your takings, your books have ${known} of it already, and the rest was earned before they began.`
  }
  const { code, name } = expectedFor(db, 'capital')
  return `If this pays out your takings, it was earned before your books began. Then it is no income of theirs: choose ${code} ${name} instead.`
}
