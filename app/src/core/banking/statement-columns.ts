/** Proposes which column of a statement is which. A person confirms it. */
import { currencyBeside } from './currencies'
import { findMoney } from './finding-money'
import type { MoneyPlaces } from './moved-amounts'
import { type Course, coursesOf } from './running-balance'
import { sideOf } from './sides'
import { holdsDate, statementDate, statementDateOrder } from './statement-dates'
import { areDotted, isCurrency, isOtherDay, moneyKind, type TextKind, textKind } from './statement-words'

/** The column of each field, counted from 0; null when the file has none. */
export interface ColumnMapping extends MoneyPlaces {
  date: number | null
  description: number | null
  reference: number | null
  /** The currency of each amount, where there are several. */
  currency: number | null
}

/** Pieces of headings that tell what a column holds. */
const DATES = ['date', 'posted']
/** The most telling first: a column "Details" or "Transaction" beside "Description" often says only "DEBIT". */
const DESCRIPTIONS = ['description', 'payee', 'narrati', 'details', 'particulars']
/** These may also name the account or the bank itself, or only a kind of movement. */
const VAGUE_DESCRIPTIONS = ['buchungstext', 'merchant', 'name', 'memo', 'transaction']

/** The columns other than the description that could have been taken for it. */
export function otherDescriptions(headings: string[], used: (number | null)[], sample: string[][]): number[] {
  const free = [...headings.keys()].filter((place) => !used.includes(place))
  const most = wordiest(free, sample)
  const hints = [...DESCRIPTIONS, ...VAGUE_DESCRIPTIONS]
  return free.filter((place) => place === most || hints.some((hint) => headings[place]?.toLowerCase().includes(hint)))
}

const REFERENCES = ['ref', 'cheque', 'check', 'id']

/** Proposes the columns by their headings and by some of the first rows. */
export function guessMapping(columns: string[], sample: string[][] = []): ColumnMapping {
  const headings = columns.map((heading) => heading.trim().toLowerCase())
  const date = dateColumn(headings, sample)
  const dates = sample.map((cells) => (date === null ? '' : (cells[date] ?? '')))
  const money = findMoney({
    headings: new Map([...columns.entries()].filter(([place]) => place !== date)),
    rows: date === null ? sample : sample.filter((_, at) => holdsDate(dates[at] ?? '')),
    courses: coursesIn(dates),
    isDotted: areDotted(columns),
  })

  // The description may tell the direction too, as in "PAYMENT - THANK YOU".
  const { direction, ...figures } = money
  const taken = [date, ...Object.values(figures)]
  const free = () => [...headings.keys()].filter((place) => !taken.includes(place))
  const description = descriptionColumn(free(), headings, sample)
  taken.push(description, direction)
  // The heading "Paid in" contains "id", but means money.
  const reference = free().find((place) => {
    const heading = headings[place] ?? ''
    return REFERENCES.some((hint) => heading.includes(hint)) && moneyKind(heading) === 'unnamed'
  })
  const places = [money.amount, money.debit, money.credit].filter((place) => place !== null)
  const currencies = places.map((place) => currencyBeside(place, new Map(columns.entries()), sample))
  const currency = currencies.find((place) => place !== null) ?? null
  return { date, description, ...money, reference: reference ?? null, currency }
}

/** The orders in which rows with these dates may stand. */
function coursesIn(dates: string[]): Course[] {
  const { order } = statementDateOrder(dates)
  const [first = [], second = first] = (order ? [order] : (['mdy', 'dmy'] as const)).map((each) =>
    coursesOf(dates.map((day) => statementDate(day, each))),
  )
  // Dates that could go either way may still stand in the same order both ways.
  return first.length === second.length && first[0]?.isNewestFirst === second[0]?.isNewestFirst ? first : coursesOf([])
}

/** The column that tells best what a movement was: by its heading, or else the one with the most words. */
function descriptionColumn(places: number[], headings: string[], sample: string[][]): number | null {
  const textsOf = (place: number) => sample.map((cells) => cells[place] ?? '').filter((text) => /\p{L}/u.test(text))
  const lettered = places.filter((place) => textsOf(place).some((text) => !isCurrency(text)))
  // A column with nothing but "Debit" and "Credit" is taken only when no other describes the movements.
  const wordy = lettered.filter((place) => !textsOf(place).every(sideOf))
  const isFull = (place: number) => textsOf(place).length > sample.length / 2
  const varies = (place: number) => sample.length < 2 || new Set(textsOf(place)).size > 1
  const named = (hints: string[], among: number[]) =>
    hints.flatMap((hint) => among.filter((place) => headings[place]?.includes(hint)))
  const headed = (kind: TextKind | undefined, among: number[]) =>
    among.filter((place) => textKind(headings[place] ?? '') === kind)

  const others = headed('other', wordy)
  const described = named(DESCRIPTIONS, wordy).filter((place) => !others.includes(place))
  return (
    described.find(varies) ??
    described[0] ??
    wordiest(headed('description', wordy).filter(isFull), sample, 0) ??
    named(VAGUE_DESCRIPTIONS, wordy).find((place) => isFull(place) && varies(place) && !others.includes(place)) ??
    [...named(DESCRIPTIONS, lettered), ...headed('description', lettered)].find(isFull) ??
    wordiest(headed(undefined, wordy), sample) ??
    wordiest(lettered, sample, 0) ??
    named([...DESCRIPTIONS, ...VAGUE_DESCRIPTIONS], places)[0] ??
    null
  )
}

/**
 * The column with the dates of the movements, rather than due dates or the like. Where no column holds dates, the first
 * with a heading for them.
 */
function dateColumn(headings: string[], sample: string[][]): number | null {
  const columns = headings.map((heading, place) => {
    const dates = sample.map((cells) => cells[place] ?? '').filter(holdsDate)
    return {
      place,
      count: dates.length,
      isNamed: DATES.some((hint) => heading.includes(hint)),
      isOther: isOtherDay(heading),
      // Eight digits alone may also be an account number.
      isPlain: dates.some((date) => /\D/.test(date.trim())),
    }
  })
  const most = Math.max(0, ...columns.map(({ count }) => count))
  const named = columns.filter(({ isNamed }) => isNamed)
  if (!most) return named[0]?.place ?? null
  const full = columns.filter(({ count }) => count >= 0.8 * most)
  const found =
    full.find(({ isNamed, isOther }) => isNamed && !isOther) ??
    full.find(({ isPlain, isOther }) => isPlain && !isOther) ??
    full.find(({ isOther }) => !isOther) ??
    full[0]
  return found?.place ?? null
}

/** The column with the most letters on average, when there are more than the least. */
export function wordiest(places: number[], sample: string[][], least = 3): number | null {
  let most = least * sample.length
  let found: number | null = null
  for (const place of places) {
    const letters = sample.reduce((sum, cells) => sum + lettersIn(cells[place] ?? ''), 0)
    if (letters > most) [most, found] = [letters, place]
  }
  return found
}

/** How many letters a text has. A Chinese character says as much as several letters. */
const lettersIn = (text: string): number =>
  text
    .replace(/\P{L}/gu, '')
    .replace(/[\p{Script=Han}\p{Script=Hangul}\p{Script=Hiragana}\p{Script=Katakana}]/gu, '$&$&$&').length
