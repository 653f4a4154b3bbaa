/** What a share link shows: the reports as they stand at one date, and nothing by which people could be reached. */
import { dayFrom, textOf } from '../input'
import type { Books } from '../ledger/books'
import {
  type BalanceSheetReport,
  balanceSheet,
  type IncomeStatementReport,
  incomeStatement,
  type TrialBalanceReport,
  trialBalance,
} from '../ledger/reports'
import { apAging } from '../purchasing/ageing'
import { arAging } from '../sales/ageing'
import type { AgingReport, Owed } from '../trade/ageing'

/** Tells whoever reads it how it is written. */
const SHARE_FORMAT = 1
const NOTE_MAX = 400

export interface ShareSnapshot {
  format: number
  company: string
  asOf: string
  from: string
  note: string
  madeAt: string
  balanced: boolean
  reports: {
    trialBalance: TrialBalanceReport
    incomeStatement: IncomeStatementReport
    balanceSheet: BalanceSheetReport
    receivable: ShareAgeing
    payable: ShareAgeing
  }
}

export interface ShareAgeing extends Pick<AgingReport<Owed>, 'buckets' | 'total'> {
  rows: { name: string; number: string; date: string; due: string; balance: number; daysLate: number; bucket: string }[]
}

export interface SnapshotRequest {
  asOf: string
  /** Where the income statement begins: with the year, when nobody says. */
  from?: string | null
  /** A line for whoever opens it. */
  note?: string | null
}

export function buildSnapshot(db: Books, request: SnapshotRequest, company: string): ShareSnapshot {
  const asOf = dayFrom(request.asOf, 'A share needs an as-of date, as YYYY-MM-DD')
  const from = dayFrom(request.from ?? `${asOf.slice(0, 4)}-01-01`, 'The period start must be YYYY-MM-DD')
  if (from > asOf) throw new Error('The period cannot start after the as-of date')
  const trial = trialBalance(db, { to: asOf })
  return {
    format: SHARE_FORMAT,
    company: company || 'These books',
    asOf,
    from,
    note: textOf(request.note).slice(0, NOTE_MAX),
    madeAt: new Date().toISOString(),
    balanced: trial.balanced,
    reports: {
      trialBalance: trial,
      incomeStatement: incomeStatement(db, { from, to: asOf }),
      balanceSheet: balanceSheet(db, { asOf }),
      receivable: ageingOf(arAging(db, { asOf }), (row) => [row.customer_name, row.number, row.issue_date]),
      payable: ageingOf(apAging(db, { asOf }), (row) => [row.vendor_name, row.reference, row.bill_date]),
    },
  }
}

/** Names what goes out, so that nothing which a report learns to tell one day goes with it. */
function ageingOf<Row extends Owed & { due_date: string }>(
  { buckets, total, rows }: AgingReport<Row>,
  namesOf: (row: Row) => [name: string, number: string, date: string],
): ShareAgeing {
  return {
    buckets,
    total,
    rows: rows.map((row) => {
      const [name, number, date] = namesOf(row)
      const { due_date: due, balance, daysLate, bucket } = row
      return { name, number, date, due, balance, daysLate, bucket }
    }),
  }
}
