/**
 * What workers were already paid before a pay run line is worked out, by posted runs and by the lines above it. Taxes
 * with a wage base need the pay of the year so far. Overtime needs the hours of the workweek so far, whatever job or
 * run they were paid on.
 */
import { type Books, rows, value } from '../ledger/books'
import { sumOf } from '../ledger/money'
import type { WorkWeek } from './gross-pay'
import { ytdGross } from './paid-lines'
import type { PayRun } from './pay-runs'
import { type PayRunLineRow, weeksOf } from './run-lines'
import { TIME } from './time-entries'
import type { WorkerView } from './workers'
import { firstWorkweek, workweekAfter } from './workweeks'

export function paidBefore(db: Books, run: PayRun) {
  /** What each worker earns on this run so far, in cents, and the hours of each of their workweeks. */
  const [onRun, hours] = [new Map<number, number>(), new Map<string, number>()]
  return {
    /** The worker's gross pay so far in the calendar year of the run. */
    grossOf: (workerId: number): number => ytdGross(db, workerId, run.payDate.slice(0, 4)) + (onRun.get(workerId) ?? 0),

    /**
     * The weeks of a line, each with the hours of it that are paid elsewhere. The line then counts for the lines below
     * it.
     */
    weeksOf(worker: WorkerView, line: PayRunLineRow): WorkWeek[] {
      return datedWeeks(line, run).map((week) => {
        const place = `${worker.id} ${week.start}`
        const before = week.before ?? hours.get(place) ?? postedHours(db, worker.id, week.start)
        hours.set(place, before + countedHours(week))
        // By law, contractors get no overtime premium. If hours are entered as overtime, that was agreed on.
        const overtime = week.overtime ?? (worker.kind === 'contractor' || week.absent ? 0 : null)
        return { ...week, before, overtime }
      })
    },

    add: (workerId: number, gross: number) => void onRun.set(workerId, (onRun.get(workerId) ?? 0) + gross),
  }
}

type DatedWeek = WorkWeek & { start: string }

/** Gives a first day to the weeks that name none: they are the weeks of the pay period, in order. */
function datedWeeks(
  line: PayRunLineRow,
  { periodStart, periodEnd }: Pick<PayRun, 'periodStart' | 'periodEnd'>,
): DatedWeek[] {
  const first = firstWorkweek(periodStart, periodEnd)
  return weeksOf(line).map((week, place) => ({ ...week, start: week.start ?? workweekAfter(first, place) }))
}

/** The hours that count towards the forty of a week: those that were worked and are not paid as overtime anyway. */
const countedHours = ({ hours, overtime, absent }: WorkWeek): number => (absent ? 0 : (hours ?? 0) - (overtime ?? 0))

/**
 * The hours of a workweek that posted runs have paid. Hours from the timesheet are found by their days, typed ones by
 * the first day of their week.
 */
function postedHours(db: Books, workerId: number, start: string): number {
  const logged = value<number>(
    db,
    `SELECT SUM(hours_milli) FROM ${TIME} WHERE worker_id = ? AND entry_date BETWEEN ? AND date(?, '+6 days') AND paid`,
    workerId,
    start,
    start,
  )
  // Few runs are that late, so it is quicker to read their lines than every line that the worker ever had.
  const typed = rows<PayRunLineRow & Pick<PayRun, 'periodStart' | 'periodEnd'>>(
    db,
    `SELECT l.*, r.period_start AS periodStart, r.period_end AS periodEnd
     FROM pay_run_lines l JOIN pay_runs r ON r.id = l.run_id
     WHERE +l.worker_id = ? AND r.status = 'posted' AND MAX(r.period_end, r.pay_date) >= ?
       AND NOT EXISTS (SELECT 1 FROM time_entries WHERE pay_run_line_id = l.id)`,
    workerId,
    start,
  ).flatMap((line) => datedWeeks(line, line))
  return (
    (logged ?? 0) +
    sumOf(
      typed.filter((week) => week.start === start),
      countedHours,
    )
  )
}
