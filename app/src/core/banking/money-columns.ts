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
  const isOther = filled.some((text) => holdsDate(text) || NAMES_SOMETHING[kind]?.test(text))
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

/** The number of an account, a cheque or a booking. The more a heading says of money, the longer an amount may be. */
const NAMES_SOMETHING: Partial<Record<MoneyKind, RegExp>> = {
  unnamed: /^\s*(\d{8,}|0\d+)\s*$/,
  beside: /^\s*(\d{8,}|0\d+)\s*$/,
  debit: /^\s*(\d{12,}|0\d+)\s*$/,
  credit: /^\s*(\d{12,}|0\d+)\s*$/,
}

export interface SideColumn {
  place: number
  sides: (Side | undefined)[]
}

/** The first column that holds nothing but which way money went. */
export function sideColumn(places: number[], rows: string[][]): SideColumn | undefined {
  const columns = places.map((place) => ({ place, texts: rows.map((cells) => cells[place] ?? '') }))
  const found = columns.find(
    ({ texts }) => texts.every(sideOf) && (new Set(texts).size > 1 || tellsAlone(texts[0] ?? '')),
  )
  return found && { place: found.place, sides: found.texts.map(sideOf) }
}

/** Whether a cell that stands on every row is meant. A dash may stand for nothing, and a letter for anything. */
const tellsAlone = (cell: string): boolean => /\p{L}{2}|^[DCK]$/u.test(cell.trim())
