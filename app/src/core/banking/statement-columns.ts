/** Proposes which column of a statement is which. A person confirms it. */
import { findMoney } from './finding-money'
import type { MoneyPlaces } from './moved-amounts'
import { coursesOf } from './running-balance'
import { holdsDate, statementDate, statementDateOrder } from './statement-dates'
import { isOtherDay, moneyKind } from './statement-words'

/** The column of each field, counted from 0; null when the file has none. */
export interface ColumnMapping extends MoneyPlaces {
  date: number | null
  description: number | null
  reference: number | null
}

/** Pieces of headings that tell what a column holds. */
const DATES = ['date', 'posted']
/** The most telling first: a column "Details" or "Transaction" beside "Description" often says only "DEBIT". */
const DESCRIPTIONS = ['description', 'payee', 'narrative', 'details', 'particulars', 'name', 'memo', 'transaction']
/** Whether a column's heading says that it describes the movement. */
export const isDescribing = (heading: string): boolean =>
  DESCRIPTIONS.some((hint) => heading.toLowerCase().includes(hint))

const REFERENCES = ['ref', 'cheque', 'check', 'id']

/** Proposes the columns by their headings and by some of the first rows. */
export function guessMapping(columns: string[], sample: string[][] = []): ColumnMapping {
  const headings = columns.map((heading) => heading.trim().toLowerCase())
  const date = dateColumn(headings, sample)
  const dates = sample.map((cells) => (date === null ? '' : (cells[date] ?? '')))
  const { order } = statementDateOrder(dates)
  const money = findMoney({
    headings: new Map([...columns.entries()].filter(([place]) => place !== date)),
    rows: date === null ? sample : sample.filter((_, at) => holdsDate(dates[at] ?? '')),
    courses: coursesOf(order ? dates.map((day) => statementDate(day, order)) : []),
  })

  const taken: (number | null)[] = [date, ...Object.values(money)]
  const free = () => [...headings.keys()].filter((place) => !taken.includes(place))
  const named = (hints: string[]) => free().filter((place) => hints.some((hint) => headings[place]?.includes(hint)))
  const hasWords = (place: number) => sample.some((cells) => /\p{L}/u.test(cells[place] ?? ''))
  const descriptions = DESCRIPTIONS.flatMap((hint) => named([hint]))
  const description = descriptions.find(hasWords) ?? descriptions[0] ?? null
  taken.push(description)
  // The heading "Paid in" contains "id", but means money.
  const reference = named(REFERENCES).find((place) => moneyKind(headings[place] ?? '') === 'unnamed') ?? null
  taken.push(reference)
  return { date, description: description ?? wordiest(free(), sample), ...money, reference }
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

/** The column with the most letters on average, when there are more than three. */
function wordiest(places: number[], sample: string[][]): number | null {
  let most = 3 * sample.length
  let found: number | null = null
  for (const place of places) {
    const letters = sample.reduce((sum, cells) => sum + (cells[place] ?? '').replace(/\P{L}/gu, '').length, 0)
    if (letters > most) [most, found] = [letters, place]
  }
  return found
}
