/** Proposes which column of a statement is which. A person confirms it. */
import { currencyBeside } from './currencies'
import { holdsDate, statementDate, statementDateOrder } from './dates'
import { descriptionColumn } from './description-column'
import { findMoney } from './finding-money'
import type { MoneyPlaces } from './moved-amounts'
import { type RowOrder, rowOrdersOf } from './running-balance'
import { areDotted, isOtherDay, moneyKind, whyNoMovement } from './words'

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
const REFERENCES = ['ref', 'cheque', 'check', 'id']

/** Proposes the columns by their headings and by some of the first rows. */
export function guessMapping(columns: string[], sample: string[][] = []): ColumnMapping {
  const headings = columns.map((heading) => heading.trim().toLowerCase())
  const date = dateColumn(headings, sample)
  const dates = sample.map((cells) => (date === null ? '' : (cells[date] ?? '')))
  const rows = date === null ? sample : sample.filter((_, at) => holdsDate(dates[at] ?? ''))
  const money = findMoney({
    headings: new Map([...columns.entries()].filter(([place]) => place !== date)),
    rows,
    rowOrders: rowOrdersIn(dates),
    isDotted: areDotted(columns),
  })

  // The description may tell the direction too, as in "PAYMENT - THANK YOU".
  const { direction, ...figures } = money
  const taken = [date, ...Object.values(figures)]
  const free = () => [...headings.keys()].filter((place) => !taken.includes(place))
  const moved = rows.filter((cells) => !whyNoMovement(cells))
  const description = descriptionColumn(free(), headings, moved)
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
function rowOrdersIn(dates: string[]): RowOrder[] {
  const { order } = statementDateOrder(dates)
  const [first = [], second = first] = (order ? [order] : (['mdy', 'dmy'] as const)).map((each) =>
    rowOrdersOf(dates.map((day) => statementDate(day, each))),
  )
  // Dates that could go either way may still stand in the same order both ways.
  return String(first) === String(second) ? first : rowOrdersOf([])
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
    }
  })
  const most = Math.max(0, ...columns.map(({ count }) => count))
  const named = columns.filter(({ isNamed }) => isNamed)
  if (!most) return named[0]?.place ?? null
  const full = columns.filter(({ count }) => count >= 0.8 * most)
  const found =
    full.find(({ isNamed, isOther }) => isNamed && !isOther) ?? full.find(({ isOther }) => !isOther) ?? full[0]
  return found?.place ?? null
}
