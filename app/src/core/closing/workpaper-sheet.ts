/** What every sheet of the workpapers has in common: its heading, for two people to sign, and cells of money and dates. */
import { today } from '../dates'
import { excelDate } from '../table-files/grid'
import type { Cell, StyledCell, Worksheet } from '../table-files/sheet-writing'
import { STYLE } from '../table-files/style-sheet'

/** What one schedule puts on its sheet. */
export interface Schedule {
  title: string
  /** On the tab, where that is not the title. */
  tab?: string
  period: string
  /** Where its figures come from. */
  source: string
  columns: [head: string, width: number][]
  /** They begin at `FIRST_ROW`. */
  rows: Iterable<Cell[]>
}

export interface Signing {
  company: string
  preparedBy: string
}

export function sheetOf(schedule: Schedule, { company, preparedBy }: Signing): Worksheet {
  const { title, tab = title, period, source, columns, rows } = schedule
  const heading: Cell[][] = [
    [{ v: title, s: STYLE.title }],
    [muted(company)],
    [muted(period)],
    [],
    [muted('Prepared by'), { v: preparedBy }, muted('Date'), dated(today())],
    [muted('Reviewed by'), null, muted('Date')],
    [muted(source)],
    [],
    columns.map(([head]) => ({ v: head, s: STYLE.header })),
  ]
  return {
    name: tab,
    // The heading has a date in its fourth column, also where the schedule ends before it.
    columns: [...columns.map(([, width]) => width), ...(columns.length < 4 ? [DATE_WIDTH] : [])],
    freeze: heading.length,
    rows: oneAfterTheOther(heading, rows),
  }
}

const DATE_WIDTH = 12

export const FIRST_ROW = 10

/** The number of the row that comes next. */
export const nextRow = (rows: Cell[][]): number => FIRST_ROW + rows.length

function* oneAfterTheOther(...parts: Iterable<Cell[]>[]): Generator<Cell[]> {
  for (const part of parts) yield* part
}

const muted = (words: string): StyledCell => ({ v: words, s: STYLE.muted })
export const bold = (words: string): StyledCell => ({ v: words, s: STYLE.bold })

/** A day that no calendar has stands as it was typed. */
export const dated = (date: string): StyledCell => ({ v: excelDate(date) ?? date, s: STYLE.date })

export const money = (cents: number): StyledCell => ({ v: cents / 100, s: STYLE.money })
export const moneyIfAny = (cents: number): Cell => (cents ? money(cents) : null)

/** What a formula comes to was worked out in cents: whoever recalculates the sheet finds the same. */
export const reckoned = (formula: string, cents: number, style = STYLE.moneyTotal): StyledCell => ({
  v: cents / 100,
  s: style,
  f: formula,
})

/** The sum of a column's cells, from one row to another. Of no rows at all it is no formula. */
export const sumOver = (column: string, first: number, last: number, cents: number): StyledCell =>
  last < first ? { v: 0, s: STYLE.moneyTotal } : reckoned(`SUM(${column}${first}:${column}${last})`, cents)
