/**
 * Finds the earlier entries that have the money of a later one: each that of one of its payments. It was recorded in
 * another way and around the same day, and the books have more of that money than the bank.
 */
import type { Books } from '../../ledger/books'
import { sumOf } from '../../ledger/money'
import { CHEQUE_DAYS, isMeant, wasOwed } from '../matching/entries'
import { partsSaid, words } from '../matching/merchant-words'
import { DAYS_APART, dayNumber } from '../matching/movements'
import type { EqualMoney } from './equal-money'
import type { Later } from './payments'
import { asOne, daysBack, keyOf, type Moved, mayGiveWay, movedBy } from './recorded'

/** `isFree` tells whether an earlier entry may be found. */
export function recordedBefore(
  db: Books,
  { lines, payments }: Later,
  equal: Map<string, EqualMoney>,
  isFree: (earlier: Moved) => boolean,
): Moved[] {
  const found = new Map<number, Moved>()
  const taken: Moved[] = []
  // With money that the later entry does not have, or not as often, too much would be taken back.
  const isLeft = (money: Moved[]) => {
    const all = [...taken, ...money]
    return money.every(
      (line) => sizeOn(line, all) <= sizeOn(line, lines) && timesOf(line, all) <= timesOf(line, payments),
    )
  }
  for (const payment of payments) {
    const mayBe = (earlier: Moved) => isFree(earlier) && !found.has(earlier.id) && isLeft(moneyOf(db, earlier))
    const alike = equal.get(keyOf(payment))
    const earlier = alike && earlierWith(payment, alike, mayBe)
    if (!earlier) continue
    const money = moneyOf(db, earlier)
    taken.push(...money)
    found.set(earlier.id, asOne(earlier, money))
  }
  return [...found.values()]
}

/** All that the entry of a line has moved. */
const moneyOf = (db: Books, { id }: Moved): Moved[] => movedBy(db, 'e.id = @id', { id })

/** How much money was moved on the account of a line, in or out. */
const sizeOn = ({ accountId }: Moved, money: Moved[]): number =>
  sumOf(money, (line) => (line.accountId === accountId ? Math.abs(line.amount) : 0))

const timesOf = (line: Moved, money: Moved[]): number => money.filter((each) => keyOf(each) === keyOf(line)).length

/** The earlier entry with the money of a payment. `mayBe` is asked about the likeliest first. */
function earlierWith(payment: Moved, equal: EqualMoney, mayBe: (earlier: Moved) => boolean): Moved | undefined {
  const day = dayNumber(payment.date)
  const [first, last] = [day - daysBack(payment), day + (payment.written ? CHEQUE_DAYS : DAYS_APART)]
  const days = [...equal.recordedOn.keys()]
    .filter((other) => first <= other && other <= last)
    .sort((one, other) => one - other)
  const found = likeliestFirst(
    days.flatMap((other) => recordedOn(other, payment, equal)),
    payment,
  ).find(mayBe)
  if (found) equal.isSameOn(day)
  return found
}

/** The entries of one day that may have the money of a later payment. */
function recordedOn(day: number, payment: Moved, equal: EqualMoney): Moved[] {
  const on = dayNumber(payment.date)
  const isNearDay = Math.abs(on - day) <= DAYS_APART
  // Further away, the words have to agree as well, and the later one must not be the next payment.
  const asMeant = { ...payment, day: payment.date, memo: payment.description }
  const found = (equal.recordedOn.get(day) ?? []).filter(
    (earlier) => mayGiveWay(earlier, payment) && (isNearDay || isMeant(asMeant, earlier) || wasOwed(asMeant, earlier)),
  )
  const isAnother = () => !isNearDay && day < on && equal.isNext(day, payment)
  return found.length && equal.isTooMuch(day, on) && !isAnother() ? found : []
}

/** Sorts earlier money by how much of a payment's text it shares, and then by the days between them. */
function likeliestFirst(earlier: Moved[], payment: Moved): Moved[] {
  if (earlier.length < 2) return earlier
  const names = new Set(signsIn(payment))
  return earlier
    .map((money) => ({
      money,
      shared: signsIn(money).filter((sign) => names.has(sign)).length,
      apart: Math.abs(dayNumber(money.date) - dayNumber(payment.date)),
    }))
    .sort((one, other) => other.shared - one.shared || one.apart - other.apart)
    .map(({ money }) => money)
}

/** What `signsIn` has found, since equal money is compared with many others. */
const signs = new WeakMap<Moved, string[]>()

/** The words and the longer numbers in the text of an entry. */
function signsIn(money: Moved): string[] {
  const text = `${money.description} ${money.reference}`
  const found = signs.get(money) ?? [...words(text), ...partsSaid(text).filter((part) => /^\d{3,}$/.test(part))]
  signs.set(money, found)
  return found
}
