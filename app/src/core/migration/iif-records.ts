/** Reads the records of an IIF file: rows of cells between tabs, whose columns are named by heading rows among them. */
import { hasText } from '../table-files/delimited-text'

export interface IifRecord {
  line: number
  /** What it is, such as "TRNS". */
  kind: string
  /** Whether a heading row before it has named the columns of its kind. */
  isDeclared: boolean
  /** What stands in a column; empty where there is none of that name. */
  cell(column: string): string
}

export function* iifRecords(text: string): Generator<IifRecord> {
  const columnsOf = new Map<string, string[]>()
  let line = 0
  for (const row of text.replace(/^\uFEFF/, '').split('\n')) {
    line += 1
    if (!hasText(row)) continue
    const cells = row.split('\t')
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

/** Without the space around it, and without the quotes that spreadsheets put around some cells. */
function bare(cell = ''): string {
  const text = cell.trim()
  return text.length > 1 && text.startsWith('"') && text.endsWith('"') ? text.slice(1, -1) : text
}
