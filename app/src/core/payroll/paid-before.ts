/**
 * What workers were already paid before a pay run line is worked out, by posted runs and by the lines above it. Taxes
 * with a wage base need the pay of the year so far. Overtime needs the hours of the workweek so far, whatever job or
 * run they were paid on, and its rate needs what they earned.
 */
import { parsed } from '../input'
import { type Books, rows, value } from '../ledger/books'
import { sumOf } from '../ledger/money'
import { type Earned, earnedByWeek, type GrossPay, type Work, type WorkWeek } from './gross-pay'
import { ytdGross } from './paid-lines'
import type { PayRun } from './pay-runs'
import { type PayRunLineRow, weeksOf } from './run-lines'
import type { WorkerView } from './workers'
import { firstWorkweek, workweekAfter } from './workweeks'

export function paidBefore(db: Books, run: PayRun) {
  /** What each worker earns on this run so far, in cents, and what was paid of each of their workweeks. */
  const [onRun, paidWeeks] = [new Map<number, number>(), new Map<string, PostedWeek>()]
  return {
    /** The worker's gross pay so far in the calendar year of the run. */
    grossOf: (workerId: number): number => ytdGross(db, workerId, run.payDate.slice(0, 4)) + (onRun.get(workerId) ?? 0),

    /**
     * The work of a line. Each week has the hours of it that are paid elsewhere, and what posted runs paid for it. The
     * line then counts for the lines below it.
     */
    workOf(worker: WorkerView, line: PayRunLineRow): Work & { others: Earned[] } {
      const [weeks, others]: [WorkWeek[], Earned[]] = [[], []]
      for (const week of datedWeeks(line, run)) {
        const place = `${worker.id} ${week.start}`
        const paid = paidWeeks.get(place) ?? postedWeek(db, worker.id, week.start)
        const before = week.before ?? paid.counted
        paidWeeks.set(place, { ...paid, counted: before + countedHours(week) })
        // By law, contractors get no overtime premium. If hours are entered as overtime, that was agreed on.
        const overtime = week.overtime ?? (worker.kind === 'contractor' || week.absent ? 0 : null)
        weeks.push({ ...week, before, overtime })
        others.push(paid)
      }
      return { weeks, others, units: line.units_milli, bonus: line.bonus_cents }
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

/** The hours that count towards the forty of a week: those that were worked, and not paid as overtime anyway. */
const countedHours = ({ hours, overtime, absent }: WorkWeek): number => (absent ? 0 : (hours ?? 0) - (overtime ?? 0))

/** What posted runs have paid of a workweek. */
interface PostedWeek extends Earned {
  /** The hours that count towards the forty. */
  counted: number
}

/** Finds what posted runs have paid of a workweek. */
function postedWeek(db: Books, workerId: number, start: string): PostedWeek {
  // Few runs are that late, so it is quicker to read their lines than every line that the worker ever had.
  const lines = rows<PostedLine>(
    db,
    `SELECT l.*, r.period_start AS periodStart, r.period_end AS periodEnd,
       EXISTS (SELECT 1 FROM time_entries WHERE pay_run_line_id = l.id) AS isLogged
     FROM pay_run_lines l JOIN pay_runs r ON r.id = l.run_id
     WHERE +l.worker_id = ? AND r.status = 'posted' AND MAX(r.period_end, r.pay_date) >= ?`,
    workerId,
    start,
  )
  const found = lines.map((line) => weeksOfPosted(line).filter((week) => week.start === start))
  const [weeks, others] = [found.flat(), lines.filter((_, place) => !found[place]?.length)]
  // The other lines may have workweeks that begin on another weekday, or may not tell theirs. Their hours are found by
  // the days of the timesheet.
  const logged = value<number>(
    db,
    `SELECT SUM(hours_milli) FROM time_entries
     WHERE pay_run_line_id IN (SELECT value FROM json_each(?)) AND entry_date BETWEEN ? AND date(?, '+6 days')`,
    JSON.stringify(others.map(({ id }) => id)),
    start,
    start,
  )
  return {
    counted: (logged ?? 0) + sumOf(weeks, ({ counted }) => counted),
    earned: sumOf(weeks, ({ earned }) => earned),
    hours: sumOf(weeks, ({ hours }) => hours),
  }
}

type PostedLine = PayRunLineRow & Pick<PayRun, 'periodStart' | 'periodEnd'> & { isLogged: 0 | 1 }

/** The weeks of a posted line, with what they earned at the rate of that time. */
function weeksOfPosted(line: PostedLine): (PostedWeek & { start: string })[] {
  // Lines that earlier versions made from a timesheet have only the weeks with hours, and do not say which those are.
  if (line.isLogged && weeksOf(line).some(({ start }) => !start)) return []
  const { pay } = Object(parsed(line.frozen_json ?? '')) as { pay?: GrossPay }
  // With the overtime that was paid, so that it is not paid again if an earlier part of the week is paid anew.
  const weeks = datedWeeks(line, line).map((week, place) => ({ ...week, ...pay?.weeks[place], start: week.start }))
  const paid = pay && { payBasis: pay.basis, rate: pay.rate, otExempt: pay.exempt, periodsPerYear: null }
  const earned = paid && earnedByWeek(paid, { weeks, units: line.units_milli, bonus: line.bonus_cents })
  return weeks.map((week, place) => ({
    start: week.start,
    counted: countedHours(week),
    ...(earned?.[place] ?? { earned: 0, hours: 0 }),
  }))
}
