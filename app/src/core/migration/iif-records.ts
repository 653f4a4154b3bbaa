/** Reads the records of an IIF file: rows of cells between tabs, whose columns are named by heading rows among them. */
import { type Delimiter, hasText, parseDelimited, unwrapped } from '../table-files/delimited-text'

export interface IifRecord {
  line: number
  /** What it is, such as "TRNS". */
  kind: string
  /** Whether a heading row before it has named the columns of its kind. */
  isDeclared: boolean
  /** What stands in a column; empty where there is none of that name. */
  cell(column: string): string
}

export function* iifRecords(file: string): Generator<IifRecord> {
  const text = file.replace(/^\uFEFF/, '')
  const columnsOf = new Map<string, string[]>()
  const cellsOf = cellReader(text)
  let line = 0
  // Old programs end a line with a carriage return alone.
  for (const row of text.split(text.includes('\n') ? '\n' : '\r')) {
    line += 1
    if (!hasText(row)) continue
    const cells = cellsOf(row)
    const kind = bare(cells[0]).toUpperCase()
    const columns = columnsOf.get(kind)
    if (kind.startsWith('!')) {
      const names = cells.map((name) => bare(name).toUpperCase())
      columnsOf.set(kind.slice(1), names)
    } else {
      const cell = (column: string) => bare(cells[columns?.indexOf(column, 1) ?? -1])
      yield { line, kind, isDeclared: columns !== undefined, cell }
    }
  }
}

/** Spreadsheets save the same file with other delimiters. */
function cellReader(text: string): (row: string) => string[] {
  const [, found = '\t'] = /^ *"?!\w+"? *([\t,;|])/m.exec(text) ?? []
  const delimiter = found as Delimiter
  return delimiter === '\t'
    ? (row) => unwrapped(row).split(delimiter)
    : (row) => parseDelimited(unwrapped(row), { delimiter })[0] ?? []
}

/** Without the space around it, and without the quotes that spreadsheets put around some cells. */
function bare(cell = ''): string {
  const text = cell.trim()
  return text.length > 1 && text.startsWith('"') && text.endsWith('"') ? text.slice(1, -1) : text
}
