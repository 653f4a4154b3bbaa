/**
 * Compares money of one amount on one account: what was recorded, and how much of it the bank tells of. There may be
 * thousands of equal amounts, so they are sorted by day once, and each is compared only with those around it.
 */
import { groupedBy } from '../../grouping'
import { type Source, standsAlone } from '../../ledger/sources'
import { DAYS_TO_RECORD } from '../matching/counterparts'
import { CHEQUE_DAYS, isMeant } from '../matching/entries'
import { partsSaid, words } from '../matching/merchant-words'
import { DAYS_APART, dayNumber, type Movement } from '../matching/movements'

/** What an entry has moved on an account, in the form in which the bank would tell it. */
export interface Moved extends Movement {
  /** The id of the entry. Its memo is the description, and that of its line the reference. */
  id: number
  /** That of the entry. */
  source: string
  /** The number of the cheque that the entry says was written. */
  written: string | null
  /** Whether a row from the bank is matched with it. */
  isTold: number
}

interface Compared {
  /** All such money that was recorded around the days in question. */
  recorded: Moved[]
  /** Payments that are no line of their own, such as somebody's part of a pay run. */
  alsoPaid: Moved[]
  /** Gives the days of the bank's rows that wait for a person. */
  waiting: () => string[]
  /** Gives the last day of which the bank has told, or null. */
  toldThrough: () => string | null
  /** Whether an entry may have been there before another. */
  mayBeEarlier: (money: Moved) => boolean
}

/** How often such money was recorded around a day, and how often the bank tells of it. */
function countsOf({ recorded, alsoPaid, waiting, toldThrough }: Compared) {
  const all = sorted(recorded)
  const untold = sorted([...recorded, ...alsoPaid].filter(({ isTold }) => !isTold))
  const entries = new Set(recorded.map(({ id }) => id))
  /** The days of what turned out to be the same as something else. */
  const same: number[] = []
  let told: number[] | undefined
  return {
    /**
     * Whether the books have more of it than the bank. A row that waits speaks for one movement, so of two entries it
     * answers for one.
     */
    isTooMuch(day: number, other: number): boolean {
      const [first, last] = [Math.min(day, other) - DAYS_APART, Math.max(day, other) + DAYS_APART]
      told ??= sorted(waiting().map((date) => ({ date })))
      const found = same.filter((each) => first <= each && each <= last).length
      return countIn(untold, first, last) - found > countIn(told, first, last)
    },
    /**
     * Whether money that came days later is rather the next payment: it recurs, or comes whole weeks later, or some also
     * moved in between or as long before. But once the bank has told of its day, and not of it, there was none.
     */
    isNext(day: number, later: Moved): boolean {
      const on = dayNumber(later.date)
      const between = countIn(all, day + 1, on) - (entries.has(later.id) ? 1 : 0)
      const before = countIn(all, 2 * day - on - 1, 2 * day - on + 1)
      const isUsual = later.source === 'recurring' || (on - day) % 7 === 0 || between > 0 || before > 0
      // A cheque may be cashed much later.
      return isUsual && (Boolean(later.written) || dayNumber(toldThrough() ?? '') < on + DAYS_APART)
    },
    areSame: (day: number) => same.push(day),
  }
}

export type EqualMoney = ReturnType<typeof equalMoney>

export function equalMoney(compared: Compared) {
  const { isTooMuch, isNext, areSame } = countsOf(compared)
  /** By day and source. An entry is taken out once a later one has its money. */
  const earlier: Map<string, Moved[]> = groupedBy(
    compared.recorded.filter((money) => mayGiveWay(money) && compared.mayBeEarlier(money)),
    placeOf,
  )
  const sources = [...new Set([...earlier.values()].flatMap(([first]) => first?.source ?? []))]

  function earlierOn(day: number, later: Moved): Moved[] {
    const on = dayNumber(later.date)
    const isNearDay = Math.abs(on - day) <= DAYS_APART
    // What is paid each week comes again in the same way.
    const others = sources.filter((source) => source !== later.source)
    const there = others.flatMap((source) => earlier.get(`${day} ${source}`) ?? [])
    if (!there.length || !isTooMuch(day, on) || (!isNearDay && day < on && isNext(day, later))) return []
    return there.filter(
      (money) =>
        money.id < later.id &&
        !(money.isTold && later.isTold) &&
        // A pay run gives way only to what its provider reports.
        (standsAlone(money) || later.source === ('payroll-import' satisfies Source)) &&
        (isNearDay || isMeant({ ...later, day: later.date, memo: later.description }, money)),
    )
  }

  return {
    isTooMuch: ({ date }: Moved): boolean => isTooMuch(dayNumber(date), dayNumber(date)),

    /** The earlier entry that has the money of a later one, or null. `mayBe` is asked about the likeliest first. */
    earlierThan(later: Moved, mayBe: (earlier: Moved) => boolean): Moved | null {
      if (!earlier.size) return null
      const day = dayNumber(later.date)
      const days = range(day - DAYS_TO_RECORD, day + (later.written ? CHEQUE_DAYS : DAYS_APART))
      const found = likeliestFirst(
        days.flatMap((other) => earlierOn(other, later)),
        later,
      ).find(mayBe)
      if (!found) return null
      earlier.set(placeOf(found), earlier.get(placeOf(found))?.filter((money) => money !== found) ?? [])
      areSame(day)
      return found
    },
  }
}

const placeOf = ({ date, source }: Moved): string => `${dayNumber(date)} ${source}`

/** Sorts earlier money by how much of a later one's text it shares, and then by the days between them. */
function likeliestFirst(earlier: Moved[], later: Moved): Moved[] {
  if (earlier.length < 2) return earlier
  const names = new Set(signsIn(later))
  return earlier
    .map((money) => ({
      money,
      shared: signsIn(money).filter((sign) => names.has(sign)).length,
      apart: Math.abs(dayNumber(money.date) - dayNumber(later.date)),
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

/** The entry of a document stays as it is. */
const mayGiveWay = ({ source }: Moved): boolean => standsAlone({ source }) || source === ('payroll' satisfies Source)

const sorted = (money: Pick<Moved, 'date'>[]): number[] =>
  money.map(({ date }) => dayNumber(date)).sort((one, other) => one - other)

const range = (first: number, last: number): number[] =>
  Array.from({ length: Math.max(0, last - first + 1) }, (_, place) => first + place)

/** How many of some sorted numbers lie between two others. */
const countIn = (numbers: number[], first: number, last: number): number =>
  firstFrom(numbers, last + 1) - firstFrom(numbers, first)

/** The place of the first number that is not below another one. */
function firstFrom(numbers: number[], least: number): number {
  let [from, to] = [0, numbers.length]
  while (from < to) {
    const middle = (from + to) >> 1
    if ((numbers[middle] ?? 0) < least) from = middle + 1
    else to = middle
  }
  return from
}
