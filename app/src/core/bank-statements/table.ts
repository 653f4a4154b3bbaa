/** Finds the movements in the text or the sheet of a statement, below whatever the bank has put on top of them. */
import {
  commonest,
  DELIMITERS,
  type Delimiter,
  hasText,
  parseRows,
  sniffDelimiter,
  type TableRow,
  unwrapped,
  WIDTH_MAX,
} from '../table-files/delimited-text'
import { type Table, tableOf } from '../table-files/headings'
import { readAmount } from './amounts'
import { holdsDate } from './dates'

export type Movements = Pick<Table, 'columns' | 'rows'>

/** The first movement comes within this many rows. */
const HEAD_ROWS = 100

/** Splits a text into rows, by the delimiter that finds the most movements. */
export function delimitedRows(text: string): { delimiter: Delimiter; rows: TableRow[] } {
  // Old programs end a line with a carriage return alone. Some cards in India put waves around each bar.
  const lines = (text.trimEnd().includes('\n') ? text : text.replaceAll('\r', '\n')).replaceAll('~|~', '|').split('\n')
  const delimiter = delimiterOf(lines)
  if (delimiter) return { delimiter, rows: parseRows(lines.join('\n'), { delimiter }) }
  const bare = lines.map(unwrapped).join('\n')
  const usual = delimiterOf(bare.split('\n')) ?? sniffDelimiter(bare)
  return { delimiter: usual, rows: parseRows(bare, { delimiter: usual }) }
}

/** The delimiter that finds the most movements; null when none finds any. */
function delimiterOf(lines: string[]): Delimiter | null {
  const head = lines.slice(0, HEAD_ROWS).join('\n')
  const usual = sniffDelimiter(head)
  let most = 0
  let found: Delimiter | null = null
  for (const delimiter of [usual, ...DELIMITERS.filter((other) => other !== usual)]) {
    const count = parseRows(head, { delimiter }).filter(isMovement).length
    if (count > most) [most, found] = [count, delimiter]
  }
  return found
}

/** What a column is called where there are no headings. */
export const unnamed = (place: number): string => `column ${place + 1}`

/** The table of the movements. Without headings, its columns are named by their places. */
export function movementsOf(rows: TableRow[]): Movements | null {
  const head = rows.slice(0, HEAD_ROWS)
  const dayOf = ({ cells }: TableRow) => cells.findIndex(holdsDate)
  // Rows above the movements may hold a date and an amount too, but mostly in other columns.
  const place = commonest(head.filter(isMovement).map(dayOf).reverse())
  const first = head.find((row) => isMovement(row) && dayOf(row) === place)
  if (!first) return tableOf(rows)

  const width = first.cells.length
  const headings = headingsAmong(head.slice(0, head.indexOf(first)), first)
  const begin = headings ? rows.indexOf(headings) + 1 : rows.findIndex(({ cells }) => cells.length === width)
  const columns = Array.from({ length: Math.max(width, headings?.cells.length ?? 0) }, (_, at) =>
    headings ? (headings.cells[at] ?? '').trim() : unnamed(at),
  )
  return { columns, rows: rows.slice(begin) }
}

/** The nearest row above the first movement that has words for most of what stands in it. */
function headingsAmong(above: TableRow[], first: TableRow): TableRow | undefined {
  const filled = first.cells.filter(hasText).length
  const worthOf = ({ cells }: TableRow) =>
    cells.some(isData) ? 0 : Math.min(cells.filter((cell) => /\p{L}/u.test(cell)).length, filled)
  const most = Math.max(2, filled / 2, ...above.map(worthOf))
  return above.findLast((row) => worthOf(row) >= most)
}

const isData = (cell: string): boolean => readAmount(cell) !== null || IN_THOUSANDS.test(cell) || holdsDate(cell)

/** Such as "73.473", which has no decimals in many countries. */
const IN_THOUSANDS = /^[-+]?[1-9]\d{0,2}(\.\d{3})+$/

const isMovement = ({ cells }: TableRow): boolean =>
  cells.length > 1 &&
  (cells.length <= WIDTH_MAX || cells.filter(hasText).length <= WIDTH_MAX) &&
  cells.some(holdsDate) &&
  cells.some((cell) => (readAmount(cell)?.cents || IN_THOUSANDS.test(cell)) && !holdsDate(cell))
