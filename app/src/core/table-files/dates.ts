/** Reads dates as other programs write them. Whether the day or the month comes first is judged from a whole column. */
import { isDay } from '../dates'

export type DateOrder = 'dmy' | 'mdy' | 'ymd'

export interface DateOrderGuess {
  /** Null when the dates do not show it. */
  order: DateOrder | null
  /** The order to propose then, for a person to confirm. */
  likely?: DateOrder
  /** The reason, as a phrase for the person. */
  reason: string
}

interface WrittenDate {
  year: number
  month: number
  day: number
  /** Whether day and month could be swapped, as in 05/10/2026. */
  isAmbiguous: boolean
}

const FORMS = [
  /^(?<year>\d{4})[-/.](?<month>\d\d?)[-/.](?<day>\d\d?)$/,
  /^(?<year>\d{4})(?<month>\d\d)(?<day>\d\d)$/,
  /^(?<day>\d\d?)[\s-](?<name>[a-z]{3})[a-z]*[\s-](?<shortYear>\d{2,4})$/i,
  /^(?<name>[a-z]{3})[a-z]*[\s-](?<day>\d\d?),?[\s-](?<shortYear>\d{2,4})$/i,
  /^(?<first>\d\d?)[-/.](?<day>\d\d?)[-/.](?<shortYear>\d{2,4})$/,
]
const MONTHS = ['jan', 'feb', 'mar', 'apr', 'may', 'jun', 'jul', 'aug', 'sep', 'oct', 'nov', 'dec']

function readDate(text: string): WrittenDate | null {
  const written = text.trim()
  const parts = FORMS.find((form) => form.test(written))?.exec(written)?.groups
  if (!parts) return null
  const { year, shortYear, first, month = first, name, day } = parts
  const monthNumber = name ? MONTHS.indexOf(name.toLowerCase()) + 1 : Number(month)
  if (monthNumber === 0) return null
  return {
    year: year ? Number(year) : fullYear(Number(shortYear)),
    month: monthNumber,
    day: Number(day),
    isAmbiguous: first !== undefined,
  }
}

const fullYear = (year: number): number => (year >= 1000 ? year : year < 70 ? 2000 + year : 1900 + year)

/** Whether a text looks like a date. */
export const parseAnyDate = (text: string): boolean => readDate(text) !== null

/** Judges the order from all dates of a column. A single day above 12 decides it. */
export function detectDateOrder(texts: string[]): DateOrderGuess {
  const dates = texts.map(readDate).filter((date) => date !== null)
  const ambiguous = dates.filter((date) => date.isAmbiguous)
  const dayFirst = ambiguous.filter(({ month }) => month > 12).length
  const monthFirst = ambiguous.filter(({ day }) => day > 12).length
  if (dayFirst > 0 && monthFirst > 0) return { order: null, reason: 'the dates contradict each other' }
  if (dayFirst > 0) return { order: 'dmy', reason: `a day above 12 appears first in ${dayFirst} row(s)` }
  if (monthFirst > 0) return { order: 'mdy', reason: `a day above 12 appears second in ${monthFirst} row(s)` }
  if (dates.length > ambiguous.length) return { order: 'ymd', reason: 'the dates are written year first' }
  return { order: null, reason: 'every date could be read either way' }
}

/**
 * The date as "2026-10-05"; null when there is no such day. An ambiguous date is read month first, unless the order is
 * "dmy".
 */
export function toIsoDate(text: string, order: DateOrder = 'mdy'): string | null {
  const date = readDate(text)
  if (!date) return null
  const { year, month, day } = date
  const [first, second] = date.isAmbiguous && order === 'dmy' ? [day, month] : [month, day]
  const written = `${padded(year, 4)}-${padded(first, 2)}-${padded(second, 2)}`
  return isDay(written) ? written : null
}

const padded = (number: number, length: number): string => String(number).padStart(length, '0')
