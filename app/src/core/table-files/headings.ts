/** Finds the headings of a table that somebody else made, below whatever stands on top of it. */
import { parseAmount } from './amounts'
import { parseAnyDate } from './dates'
import { commonest, hasText, parseRows, sniffDelimiter, type TableRow } from './delimited-text'

export interface Table {
  /** Where the heading row stands: its place among the rows, from 0, and its line. */
  headerIndex: number
  headerLine: number
  /** The headings, without the space around them. */
  columns: string[]
  /** What stands under the headings. */
  rows: TableRow[]
}

/** The table in a delimited text, or null when there is nothing in it. */
export const readTable = (text: string): Table | null => tableOf(parseRows(text, { delimiter: sniffDelimiter(text) }))

export function tableOf(rows: TableRow[]): Table | null {
  const headerIndex = findHeaderRow(rows.map(({ cells }) => cells))
  const header = rows[headerIndex]
  if (!header) return null
  return {
    headerIndex,
    headerLine: header.line,
    columns: header.cells.map((heading) => heading.trim()),
    rows: rows.slice(headerIndex + 1),
  }
}

/**
 * The place of the heading row: one of the first that is as wide as most rows are, and has no date and no amount in it.
 * A title can be as wide, since spreadsheets fill rows up with empty cells, but it does not reach as far to the right.
 */
export function findHeaderRow(rows: string[][]): number {
  const width = commonest(rows.map((cells) => cells.length))
  const reaches = rows.slice(0, 25).map((cells) => (cells.length === width && !cells.some(isData) ? reachOf(cells) : 0))
  return Math.max(0, reaches.indexOf(Math.max(...reaches)))
}

const isData = (cell: string): boolean => parseAmount(cell) !== null || parseAnyDate(cell)

/** Headings, labels and account names as they are compared: in small letters, with one blank for all else. */
export const normalise = (text: string): string =>
  text
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, ' ')
    .trim()

/** How many cells there are up to the last with something in it. */
const reachOf = (cells: string[]): number => cells.findLastIndex(hasText) + 1
