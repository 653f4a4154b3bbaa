/** Reads dates as banks write them: with a time behind them, a final dot, or a month in the language of the country. */
import { remembering } from '../remembering'
import { type DateOrder, type DateOrderGuess, detectDateOrder, toIsoDate } from '../table-files/dates'
import { SHORT_MAX } from './limits'
import { isDayFirst, plainWords } from './words'

/**
 * The date in a cell as "2026-10-05", or null if there is none. An ambiguous date is read month first, unless the order
 * is "dmy".
 */
export function statementDate(cell: string, order?: DateOrder): string | null {
  const date = plainDate(cell)
  return toIsoDate(order === 'ymd' ? date.replace(SHORT, '20$&') : date, order)
}

/** Two digits for each part: "26-10-05" may begin with the year. */
const SHORT = /^(\d\d)[-/.](\d\d)[-/.](\d\d)$/

/** Makes a reader for the dates of a statement. It remembers what it has read, since many dates are the same. */
export const dateReader = (order: DateOrder): ((cell: string) => string | null) =>
  remembering((cell) => statementDate(cell, order))

/** Whether a cell holds a date, in whatever order. */
export const holdsDate = (cell: string): boolean =>
  /\d/.test(cell) && [statementDate(cell), statementDate(cell, 'dmy')].some((date) => date !== null)

/**
 * Finds the order in which a column writes day and month. Where the dates leave it open, dots between the numbers can
 * tell it, or the language of the headings.
 */
export function statementDateOrder(cells: string[], headings: string[] = []): DateOrderGuess {
  const dates = cells.map(plainDate)
  if (isShortYearFirst(dates)) return { order: 'ymd', reason: 'the dates are written year first' }
  const guess = detectDateOrder(dates)
  const open = dates.filter((date) => /^\d\d?[-/.]\d\d?[-/.]\d+$/.test(date))
  if (guess.order === 'dmy' || !open.length || !open.every((date) => toIsoDate(date, 'dmy'))) return guess
  if (open.some((date) => date.includes('.'))) return { order: 'dmy', reason: 'dates with dots begin with the day' }
  if (guess.order !== null || !headings.some(isDayFirst)) return guess
  return { order: 'dmy', reason: 'in the language of its headings, dates begin with the day' }
}

/**
 * Whether dates such as "26-10-05" begin with the year: their first numbers are 20 or more, and vary less than the last
 * ones. With dots, the day comes first.
 */
function isShortYearFirst(dates: string[]): boolean {
  const short = dates.map((date) => SHORT.exec(date)).filter((parts) => parts !== null)
  const [firsts = [], thirds = []] = [1, 3].map((part) => [...new Set(short.map((parts) => Number(parts[part])))])
  const isLikely = firsts.length < thirds.length || (firsts.length === thirds.length && thirds.some((day) => day < 20))
  return isLikely && firsts.every((year) => year >= 20) && !dates.some((date) => date.includes('.'))
}

/** The date without its time and other additions, in a form that `toIsoDate` reads. */
function plainDate(cell: string): string {
  const written = cell.length > SHORT_MAX ? '' : cell.trim()
  if (/^[\d/-]*$/.test(written) && ![8, 14].includes(written.length) && !BUDDHIST.test(written)) return written
  const date = written
    .replace(/^[='"]+|["']+$/g, '')
    .replace(/ as of .*$/i, '')
    .replace(TIME, '')
    .replace(/^((?:19|20)\d{6})(?:[01]\d|2[0-3])[0-5]\d[0-5]\d$/, '$1')
    .replace(BUDDHIST, (year) => String(Number(year) - 543))
    .replace(/[年月]/g, '-')
    .replace(/(?<=[./-])\s+|\s+(?=[./-])|\.$|日$/g, '')
    .replace(/^(\d\d)(\d\d)((?:19|20)\d\d)$/, '$1/$2/$3')
  return /\p{L}/u.test(date) ? withMonthNumber(date) : date
}

/** In Thailand, the year 2026 is 2569. */
const BUDDHIST = /(?<!\d)25[4-9]\d(?!\d)/

const TIME =
  /(?:(?<=\d)T|[\s,]+|(?<=\d{4})-)(?:\d\d?:\d\d(?:[:.,]\d+)*|\d\d\.\d\d\.\d\d)\s*(?:[ap]\.?m\.?)?\s*(?:Z|[A-Z]{3,4}|[-+]\d\d:?(?:\d\d)?)?$/i

const DAY_FIRST = /^(?<day>\d\d?) (?:de )?(?<name>\p{L}+) (?:de )?(?<year>\d{4}|\d\d)$/u
const MONTH_FIRST = /^(?<name>\p{L}+) (?<day>\d\d?) (?<year>\d{4})$/u
const YEAR_FIRST = /^(?<year>\d{4}) (?<name>\p{L}+) (?<day>\d\d?)$/u

/** Replaces the name of a month: "5. März 2026" becomes "5-mar-2026". */
function withMonthNumber(date: string): string {
  const words = plainWords(date.replace(/(?<=\d)(?=\p{L})|(?<=\p{L})(?=\d)/gu, ' ')).replace(WEEKDAY, '')
  const {
    year,
    name = '',
    day,
  } = [DAY_FIRST, MONTH_FIRST, YEAR_FIRST].map((form) => form.exec(words)).find(Boolean)?.groups ?? {}
  const month = MONTHS.findIndex((names) => names.test(name))
  return month < 0 ? date : `${day}-${ENGLISH[month]}-${year}`
}

const WEEKDAY = /^(mon|tue|wed|thu|fri|sat|sun)\p{L}* /u
const ENGLISH = ['jan', 'feb', 'mar', 'apr', 'may', 'jun', 'jul', 'aug', 'sep', 'oct', 'nov', 'dec']

/** The months by the first letters of their names, in the languages that use the Latin alphabet. */
const MONTHS = [
  /^(jan|ene|gen|sty|oca)/,
  /^(feb|fev|lut|sub)/,
  /^(mar|maerz|mrt|mrz)/,
  /^(apr|avr|abr|kwi|nis)/,
  /^(may|mai|mei|maj|mag)/,
  /^(jun|juin|giu|cze|haz)/,
  /^(jul|juil|lug|lip|tem)/,
  /^(aug|aou|ago|sie)/,
  /^(sep|set|wrz|eyl)/,
  /^(oct|okt|out|ott|paz|eki)/,
  /^(nov|lis|kas)/,
  /^(dec|dez|dic|des|gru|ara)/,
]
