/** Reads the rows of a chosen file, with the columns that a person has confirmed. */
import { oneOf, wholeNumber } from '../input'
import { sumOf } from '../ledger/money'
import type { DateOrder } from '../table-files/dates'
import type { ColumnMapping } from './columns'
import type { HeldFile } from './held-files'
import { NOWHERE } from './moved-amounts'
import type { OfxStatement } from './ofx'
import { normalizeRows, type ReadTable, type StatementRow } from './rows'

/** What a person has confirmed. OFX files need neither columns nor a date order. */
export interface Confirmed {
  mapping?: Partial<ColumnMapping> | null
  dateOrder?: DateOrder | null
  flipSign?: boolean | null
}

export function rowsOf(file: HeldFile, { mapping, dateOrder, flipSign }: Confirmed): ReadTable {
  const flips = flipSign === true
  if (file.kind === 'ofx') return rowsOfOfx(file.statements[file.chosen] as OfxStatement, flips)
  return normalizeRows(file.table.rows, columnsFrom(mapping), {
    headings: file.table.columns,
    dateOrder: oneOf(
      dateOrder,
      ['dmy', 'mdy', 'ymd'],
      'Say whether the dates are day first or month first before going on.',
    ),
    flipSign: flips,
    proposed: file.table.mapping,
  })
}

export function columnsFrom(mapping: Confirmed['mapping']): ColumnMapping {
  const columns: ColumnMapping = { date: null, description: null, reference: null, currency: null, ...NOWHERE }
  for (const field of Object.keys(columns) as (keyof ColumnMapping)[]) columns[field] = wholeNumber(mapping?.[field])
  return columns
}

function rowsOfOfx(statement: OfxStatement, flips: boolean): ReadTable {
  const { errors, balance: closingCents } = statement
  const rows = flips ? statement.rows.map((row) => ({ ...row, amount: -row.amount })) : statement.rows
  return { rows, errors, closingCents, openingCents: openingOf(statement, rows), isOneSided: false }
}

/** The balance before the first row; null where something else may have moved until the day of the file's balance. */
function openingOf({ errors, balance, balanceDate, end }: OfxStatement, rows: StatementRow[]): number | null {
  const isOfLastDay =
    balanceDate !== null && balanceDate <= (end ?? '') && rows.every(({ date }) => date <= balanceDate)
  return balance === null || errors.length > 0 || !isOfLastDay ? null : balance - sumOf(rows, ({ amount }) => amount)
}
