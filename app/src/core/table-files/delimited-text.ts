/** Splits delimited text, such as CSV, into rows and cells, and finds out which delimiter it uses. */
import { FILE_TOO_LARGE } from '../text-file'

export interface TableRow {
  /** The line where the row starts, counted from 1. In a workbook it is the row's number. */
  line: number
  cells: string[]
}

/** The most cells that are read, so that memory suffices: half a million rows of ten cells. */
export const CELLS_MAX = 5_000_000

export const DELIMITERS = [',', ';', '\t', '|'] as const
export type Delimiter = (typeof DELIMITERS)[number]

interface TextOptions {
  delimiter?: Delimiter
}

/** The rows of a text. Empty ones are left out. */
export function parseRows(text: string, { delimiter = ',' }: TextOptions = {}): TableRow[] {
  const rows: TableRow[] = []
  let cells: string[] = []
  let cell = ''
  let line = 1
  let start = 1
  let cellCount = 0
  const endCell = () => {
    cellCount += 1
    if (cellCount > CELLS_MAX) throw new Error(FILE_TOO_LARGE)
    cells.push(cell)
    cell = ''
  }
  const endRow = () => {
    endCell()
    if (cells.some(hasText)) rows.push({ line: start, cells })
    cells = []
  }

  for (const [piece, whole, part] of text.replace(/^\uFEFF/, '').matchAll(piecesBetween(delimiter))) {
    const quoted = whole ?? part
    if (quoted !== undefined) {
      cell += quoted.replaceAll('""', '"')
      line += quoted.split('\n').length - 1
    } else if (piece === delimiter) endCell()
    else if (piece === '\n') {
      endRow()
      line += 1
      start = line
    } else if (piece !== '\r') cell += piece
  }
  if (cell || cells.length > 0) endRow()
  return rows
}

/** Matches plain text, quoted text and single characters. */
const piecesBetween = (delimiter: Delimiter): RegExp => {
  const plain = `[^"\\r\\n${delimiter}]+`
  const wholeCell = `(?<![^\\n${delimiter}])"([^"]*(?:""[^"]*)*)"?`
  // A quoted part within a cell has to end on the same line. A lone quotation mark, as for inches, would otherwise
  // swallow everything after it.
  const partOfCell = '"([^"\\n]*(?:""[^"\\n]*)*)"'
  return new RegExp(`${plain}|${wholeCell}|${partOfCell}|[^]`, 'g')
}

export const hasText = (cell: string): boolean => /\S/.test(cell)

/** More columns than any list of movements or hours has. */
export const WIDTH_MAX = 200

/**
 * Leaves out the columns without any text, where there are very many columns. One stray cell far to the right makes a
 * spreadsheet save thousands of them.
 */
export function withoutEmptyColumns(rows: TableRow[]): TableRow[] {
  if (!rows.some(({ cells }) => cells.length > WIDTH_MAX)) return rows
  const filled = new Set<number>()
  for (const { cells } of rows) {
    cells.forEach((cell, at) => {
      if (cell && !filled.has(at) && hasText(cell)) filled.add(at)
    })
  }
  const kept = [...filled].sort((one, other) => one - other)
  return rows.map(({ line, cells }) => ({ line, cells: kept.map((at) => cells[at] ?? '') }))
}

/** A line without the quotation marks that a spreadsheet has put around all of it. */
export function unwrapped(line: string): string {
  const [, whole] = /^"([^"]*(?:""[^"]*)*)"\s*$/.exec(line) ?? []
  return whole && DELIMITERS.some((delimiter) => whole.includes(delimiter)) ? whole.replaceAll('""', '"') : line
}

/** Like `parseRows`, but without line numbers. */
export const parseDelimited = (text: string, options?: TextOptions): string[][] =>
  parseRows(text, options).map(({ cells }) => cells)

/** The delimiter that best divides the first lines into columns. */
export function sniffDelimiter(text: string): Delimiter {
  const head = text.split(/\r?\n/, 20).join('\n')
  const readings = DELIMITERS.map((delimiter) => ({
    delimiter,
    widths: parseDelimited(head, { delimiter }).map((cells) => cells.length),
  }))
  // The first row shows how many columns there are, unless it is a title, which no delimiter divides.
  const isTitled = readings.every(({ widths }) => widths[0] === 1)
  let best: { delimiter: Delimiter; score: number } = { delimiter: ',', score: 0 }
  for (const { delimiter, widths } of readings) {
    const width = (isTitled ? commonest(widths.filter((each) => each > 1)) : widths[0]) ?? 0
    if (widths.length < 2 || width < 2) continue
    const share = widths.filter((each) => each === width).length / widths.length
    const score = 10 * share + Math.min(width, 12) / 12
    if (score > best.score) best = { delimiter, score }
  }
  return best.delimiter
}

/** The most frequent number; the earliest one if several are equally frequent. */
export function commonest(numbers: number[]): number | undefined {
  const counts = new Map<number, number>()
  for (const number of numbers) counts.set(number, (counts.get(number) ?? 0) + 1)
  return [...counts].sort(([, count], [, other]) => other - count)[0]?.[0]
}
