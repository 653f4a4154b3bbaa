/** What the file of a bank or card statement tells by itself, before a person has said which column is which. */
import { shaOfText } from '../fingerprint'
import { parseAmount } from '../table-files/amounts'
import { type DateOrderGuess, detectDateOrder, parseAnyDate } from '../table-files/dates'
import { type Delimiter, hasText, parseRows, sniffDelimiter, type TableRow } from '../table-files/delimited-text'
import { type Table, tableOf } from '../table-files/headings'

/** Pieces of headings that tell what a column holds, in the order in which the columns are given away. */
const HINTS = {
  date: ['date', 'posted'],
  description: ['description', 'memo', 'payee', 'name', 'details', 'narrative', 'particulars', 'transaction'],
  amount: ['amount', 'value'],
  debit: ['debit', 'withdrawal', 'money out', 'paid out', 'charge'],
  credit: ['credit', 'deposit', 'money in', 'paid in'],
  reference: ['ref', 'cheque', 'check', 'id'],
  balance: ['balance'],
}
type Field = keyof typeof HINTS
const FIELDS = Object.keys(HINTS) as Field[]

/** The column of each field, counted from 0; null when the file has none. */
export type ColumnMapping = Record<Field, number | null>

export interface StatementTable extends Table {
  mapping: ColumnMapping
  dateOrder: DateOrderGuess
  rowCount: number
  /** The first rows, to show. */
  sample: string[][]
}

export interface StatementInspection extends StatementTable {
  sourceName: string
  delimiter: Delimiter
  fileSha: string
}

export function inspectFile(text: string, { sourceName = '' } = {}): StatementInspection {
  const delimiter = sniffDelimiter(text)
  return { sourceName, delimiter, ...inspectRows(parseRows(text, { delimiter })), fileSha: shaOfText(text) }
}

/** The same for the rows of a sheet. */
export function inspectRows(rows: TableRow[]): StatementTable {
  const table = tableOf(rows.filter(({ cells }) => cells.some(hasText)))
  if (!table) throw new Error('That file has no rows in it.')
  const body = table.rows.map(({ cells }) => cells)
  const mapping = guessMapping(table.columns, body.slice(0, 50))
  const { date } = mapping
  const dateOrder =
    date === null
      ? { order: null, reason: 'no date column was found' }
      : detectDateOrder(body.map((cells) => cells[date] ?? ''))
  return { ...table, mapping, dateOrder, rowCount: body.length, sample: body.slice(0, 10) }
}

/** A guess from the headings, and from the first rows where the headings say nothing. A person confirms it. */
export function guessMapping(columns: string[], sample: string[][] = []): ColumnMapping {
  const headings = columns.map((heading) => heading.trim().toLowerCase())
  const mapping = Object.fromEntries(FIELDS.map((field) => [field, null])) as ColumnMapping
  const free = () => [...headings.keys()].filter((column) => !Object.values(mapping).includes(column))
  const mostlyHolds = (isKind: (cell: string) => boolean) => (column: number) =>
    sample.filter((cells) => isKind(cells[column] ?? '')).length > 0.8 * sample.length

  for (const field of FIELDS) {
    mapping[field] = free().find((column) => names(headings[column] ?? '', field)) ?? null
  }
  mapping.date ??= free().find(mostlyHolds(parseAnyDate)) ?? null
  if (mapping.debit === null && mapping.credit === null) {
    mapping.amount ??= free().findLast(mostlyHolds((cell) => parseAmount(cell) !== null)) ?? null
  }
  mapping.description ??= wordiest(free(), sample)
  return mapping
}

function names(heading: string, field: Field): boolean {
  const hints = (field: Field) => HINTS[field].some((hint) => heading.includes(hint))
  if (field !== 'amount') return hints(field)
  // "Value Date" is no money, and "Debit Amount" only half of it. "Credit/Debit Amount" is all of it.
  return hints('amount') && !heading.includes('date') && hints('debit') === hints('credit')
}

/** The column with the longest texts on average, when they are longer than three characters. */
function wordiest(columns: number[], sample: string[][]): number | null {
  let longest = 3 * sample.length
  let found: number | null = null
  for (const column of columns) {
    const length = sample.reduce((sum, cells) => sum + (cells[column] ?? '').trim().length, 0)
    if (length > longest) [longest, found] = [length, column]
  }
  return found
}
