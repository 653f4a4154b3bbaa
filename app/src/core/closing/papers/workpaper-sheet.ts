/**
 * What all sheets of the workpapers share: the heading, with lines for two signatures, and cells for amounts and dates.
 */
import { today } from '../../dates'
import { excelDate } from '../../table-files/grid'
import type { Cell, StyledCell, Worksheet } from '../../table-files/sheet-writing'
import { STYLE } from '../../table-files/style-sheet'

/** The content of one sheet. */
export interface Schedule {
  title: string
  /** The name on the sheet's tab, if it differs from the title. */
  tab?: string
  period: string
  /** A sentence on where the figures come from. */
  source: string
  columns: [head: string, width: number][]
  /** The rows, which start at `FIRST_ROW`. */
  rows: Iterable<Cell[]>
}

interface Signing {
  company: string
  preparedBy: string
}

export function sheetOf(schedule: Schedule, { company, preparedBy }: Signing): Worksheet {
  const { title, tab = title, period, source, columns, rows } = schedule
  // The heading shows a date in the fourth column, so that needs a width even if the table is narrower.
  const widths = [...columns.map(([, width]) => width), ...(columns.length < 4 ? [DATE_WIDTH] : [])]
  const heading: Cell[][] = [
    [{ v: title, s: STYLE.title }],
    [muted(company)],
    [muted(period)],
    [],
    [muted('Prepared by'), { v: preparedBy }, muted('Date'), dated(today())],
    [muted('Reviewed by'), null, muted('Date')],
    [{ v: source, s: STYLE.mutedWrap, across: widths.length }],
    [],
    columns.map(([head]) => ({ v: head, s: STYLE.header })),
  ]
  return {
    name: tab,
    columns: widths,
    freeze: heading.length,
    rows: oneAfterTheOther(heading, rows),
  }
}

const DATE_WIDTH = 12

export const FIRST_ROW = 10

/** The number of the row that will be added next. */
export const nextRow = (rows: Cell[][]): number => FIRST_ROW + rows.length

function* oneAfterTheOther(...parts: Iterable<Cell[]>[]): Generator<Cell[]> {
  for (const part of parts) yield* part
}

const muted = (words: string): StyledCell => ({ v: words, s: STYLE.muted })
export const bold = (words: string): StyledCell => ({ v: words, s: STYLE.bold })

/** A date; one that does not exist is written as text. */
export const dated = (date: string): StyledCell => ({ v: excelDate(date) ?? date, s: STYLE.date })

export const money = (cents: number): StyledCell => ({ v: cents / 100, s: STYLE.money })
export const moneyIfAny = (cents: number): Cell => (cents ? money(cents) : null)

/** A formula with its result, which was worked out in whole cents. */
export const reckoned = (formula: string, cents: number, style = STYLE.moneyTotal): StyledCell => ({
  v: cents / 100,
  s: style,
  f: formula,
})

/** The sum of a column's cells between two rows; 0 without a formula when there are no rows. */
export const sumOver = (column: string, first: number, last: number, cents: number): StyledCell =>
  last < first ? { v: 0, s: STYLE.moneyTotal } : reckoned(`SUM(${column}${first}:${column}${last})`, cents)
