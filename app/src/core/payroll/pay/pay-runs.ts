/** Pay runs: the pay of one period. A run is a draft until it is posted, and can be thrown away until then. */
import { dayFrom, oneOf, textOf } from '../../input'
import { type Books, change, insert, row, rows, transact, update } from '../../ledger/books'
import { getLockDate } from '../../ledger/open-period'

/**
 * Who sends the taxes to the authorities: the payroll provider, who collects them together with the pay, or the
 * employer.
 */
const REMITS = ['provider', 'self'] as const
export type Remit = (typeof REMITS)[number]

export interface PayRun {
  id: number
  periodStart: string
  periodEnd: string
  /** The date of its entry. */
  payDate: string
  remit: Remit
  /** Void once its entry was reversed. */
  status: 'draft' | 'posted' | 'void'
  memo: string
  /** The entry that it posted, or the one that has replaced that. */
  entryId: number | null
  postedAt: string | null
}

const COLUMNS = `id, period_start AS periodStart, period_end AS periodEnd, pay_date AS payDate, remit, status, memo,
  entry_id AS entryId, posted_at AS postedAt`

export function existingPayRun(db: Books, id: number): PayRun {
  const run = row<PayRun>(db, `SELECT ${COLUMNS} FROM pay_runs WHERE id = ?`, id)
  if (!run) throw new Error(`No pay run ${id}`)
  return run
}

export interface NewPayRun {
  periodStart: string
  periodEnd: string
  payDate: string
  remit?: Remit | null
  memo?: string | null
}

const dateFrom = (given: string, label: string) => dayFrom(given, `The ${label} has to be a date, as YYYY-MM-DD`)

export function createPayRun(db: Books, run: NewPayRun): number {
  const [start, end] = [dateFrom(run.periodStart, 'start'), dateFrom(run.periodEnd, 'end')]
  const payDate = dateFrom(run.payDate, 'pay date')
  if (end < start) throw new Error('The period ends before it starts')
  refuseClosed(db, payDate)
  return insert(db, 'pay_runs', {
    period_start: start,
    period_end: end,
    pay_date: payDate,
    remit: oneOf(run.remit ?? 'provider', REMITS, `Not a way of remitting: ${run.remit}`),
    memo: textOf(run.memo).trim(),
  })
}

/** Why no run can be posted on a pay date: the books are closed. Null if they are open. */
export function whyClosed(db: Books, payDate: string): string | null {
  const lock = getLockDate(db)
  if (!lock || payDate > lock) return null
  return `The books are closed through ${lock}. Pay that left the bank by then belongs there: re-open the period to post it. If it leaves the bank later, give it that date.`
}

function refuseClosed(db: Books, payDate: string): void {
  const why = whyClosed(db, payDate)
  if (why) throw new Error(why)
}

/** Changes the pay date of a draft. Its period and its lines stay. */
export function setPayDate(db: Books, { id, payDate }: { id: number; payDate: string }): true {
  const run = existingPayRun(db, id)
  if (run.status !== 'draft') throw new Error('That pay run has been posted; nothing in it can be changed')
  const date = dateFrom(payDate, 'pay date')
  refuseClosed(db, date)
  update(db, 'pay_runs', run.id, { pay_date: date })
  return true
}

/** Deletes a draft. Its logged hours can then be paid on another run. */
export function deletePayRun(db: Books, id: number): true {
  const run = existingPayRun(db, id)
  if (run.status === 'void') throw new Error('That pay run was taken back. It stays to show what was posted.')
  if (run.status === 'posted') throw new Error('A posted pay run cannot be deleted. Reverse its entry instead.')
  return transact(db, () => {
    releaseHours(db, 'run_id', run.id)
    change(db, 'DELETE FROM pay_runs WHERE id = ?', run.id)
    return true
  })
}

/** Frees the logged hours on a line, or on every line of a run, so that another run can pay them. */
export const releaseHours = (db: Books, of: 'id' | 'run_id', id: number): number =>
  change(
    db,
    `UPDATE time_entries SET pay_run_line_id = NULL
     WHERE pay_run_line_id IN (SELECT id FROM pay_run_lines WHERE ${of} = ?)`,
    id,
  )

interface PayRunListOptions {
  /** Only the runs paid in this calendar year. */
  year?: number | string | null
  /** Only the run that an entry belongs to. */
  entryId?: number | null
  limit?: number | null
}

/** The runs with the latest pay dates, latest first. */
export const listPayRuns = (db: Books, options: PayRunListOptions = {}): (PayRun & { lineCount: number })[] =>
  rows(
    db,
    `SELECT ${COLUMNS}, (SELECT COUNT(*) FROM pay_run_lines WHERE run_id = pay_runs.id) AS lineCount
     FROM pay_runs
     WHERE (@year = '' OR substr(pay_date, 1, 4) = @year) AND (@entryId IS NULL OR entry_id = @entryId)
     ORDER BY pay_date DESC, id DESC LIMIT @limit`,
    { year: textOf(options.year), entryId: options.entryId ?? null, limit: options.limit ?? 200 },
  )
