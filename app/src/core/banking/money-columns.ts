/** What the columns of a statement hold of money, and of words for which way it went. */
import { amountReader, type WrittenAmount } from './statement-amounts'
import { holdsDate } from './statement-dates'
import { type MoneyKind, moneyKind, type Side, sideOf } from './statement-words'

export interface MoneyColumn {
  place: number
  /** What its heading says. */
  kind: MoneyKind
  cells: (WrittenAmount | null)[]
  /** The share of the rows in which it has more than nothing. */
  share: number
  /** Whether it writes what is below 0 as such. */
  isSigned: boolean
  hasDecimals: boolean
}

/** The column as money; null when it holds something else, such as numbers that only name something. */
export function moneyColumn(place: number, heading: string, rows: string[][]): MoneyColumn | null {
  const texts = rows.map((cells) => cells[place] ?? '')
  // Some banks write a dash for nothing.
  const filled = texts.filter((text) => /[\p{L}\p{N}]/u.test(text))
  const kind = moneyKind(heading)
  const cells = texts.map(amountReader(filled))
  const isMoney = cells.filter((cell) => cell !== null).length >= 0.8 * filled.length
  const isOther = filled.some((text) => holdsDate(text) || (!IS_AMOUNT.has(kind) && NAMES_SOMETHING.test(text)))
  if (!isMoney || isOther) return null
  return {
    place,
    kind,
    cells,
    share: cells.filter((cell) => cell?.cents).length / rows.length,
    isSigned: cells.some((cell) => cell?.sign === '-'),
    hasDecimals: filled.some((text) => /\d[.,]\d\d?(?!\d)/.test(text)),
  }
}

const IS_AMOUNT = new Set<MoneyKind>(['own', 'priced', 'amount'])

/** The number of an account, a cheque or a booking. */
const NAMES_SOMETHING = /^\s*(\d{8,}|0\d+)\s*$/

export interface SideColumn {
  place: number
  sides: (Side | undefined)[]
}

/** The first column that holds nothing but which way money went. One of dashes alone holds nothing at all. */
export function sideColumn(places: number[], rows: string[][]): SideColumn | undefined {
  const columns = places.map((place) => ({ place, texts: rows.map((cells) => cells[place] ?? '') }))
  const found = columns.find(
    ({ texts }) => texts.every((text) => sideOf(text)) && (/\p{L}/u.test(texts[0] ?? '') || new Set(texts).size > 1),
  )
  return found && { place: found.place, sides: found.texts.map(sideOf) }
}
