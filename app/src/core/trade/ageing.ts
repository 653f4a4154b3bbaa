/** Sorts what customers owe, or what the business owes its vendors, by how late it is. */
import { dayFrom } from '../input'
import { type Books, value } from '../ledger/books'
import { sumOf } from '../ledger/money'
import { BALANCE, IS_OWED } from './settling'
import { stoodOn } from './voiding'

export const AGING_BUCKETS = ['current', '1-30', '31-60', '61-90', '90+'] as const
export type AgingBucket = (typeof AGING_BUCKETS)[number]

export interface AgingReport<Row extends Owed> {
  asOf: string
  rows: (Row & { bucket: AgingBucket })[]
  buckets: Record<AgingBucket, number>
  total: number
}

export interface Owed {
  balance: number
  /** 0 while it is not yet due. */
  daysLate: number
}

/** Days late at @asOf, as SQL. A due date past its month's end, such as 30 February, counts on into the next month. */
export const DAYS_LATE = 'MAX(0, IFNULL(CAST(julianday(@asOf) - julianday(due_date) AS INTEGER), 0))'

/** Checks the date of a report, from which lateness is counted. */
export const asOfFrom = (asOf: unknown): string => dayFrom(asOf, 'An ageing report needs an as-of date')

export function ageingReport<Row extends Owed>(asOf: string, owed: Row[]): AgingReport<Row> {
  const buckets = { current: 0, '1-30': 0, '31-60': 0, '61-90': 0, '90+': 0 }
  const rows = owed.map((row) => ({ ...row, bucket: AGING_BUCKETS[Math.ceil(row.daysLate / 30)] ?? '90+' }))
  for (const { bucket, balance } of rows) buckets[bucket] += balance
  return { asOf, rows, buckets, total: sumOf(rows, ({ balance }) => balance) }
}

/** What was owed at a date on documents that have been voided since. `dated` is their column for the date. */
export const voidedSince = (db: Books, documents: string, dated: string, asOf: string): number =>
  value(
    db,
    `SELECT SUM(${BALANCE}) FROM ${documents} d
     WHERE status = 'void' AND ${dated} <= @asOf AND ${IS_OWED} AND ${stoodOn('d', 'FALSE')}`,
    { asOf },
  ) ?? 0
