/**
 * Keeps what people have worked and earned in a workweek: one record for each person and week, whatever jobs or runs
 * pay for it. Posted runs fill it first, and then the lines of the run that is being worked out.
 */
import { parsed } from '../../input'
import { type Books, rows, value } from '../../ledger/books'
import { sumOf } from '../../ledger/money'
import type { WorkerView } from '../workers'
import { firstWorkweek, workweekAfter } from '../workweeks'
import { earnedByWeek, type GrossPay, type WeekRecord, type Work, type WorkWeek } from './gross-pay'
import type { PayRun } from './pay-runs'
import { type PayRunLineRow, weeksOf } from './run-lines'

/** Returns the function that finds a record. It begins with what posted runs have paid. */
export function weekRecords(db: Books): (workerId: number, start: string) => WeekRecord {
  const records = new Map<string, WeekRecord>()
  return (workerId, start) => {
    const key = `${workerId} ${start}`
    const record = records.get(key) ?? postedRecord(db, workerId, start)
    records.set(key, record)
    return record
  }
}

/** Adds to the records of a line's weeks what it earns in them. */
export function recordEarnings(records: WeekRecord[], worker: WorkerView, work: Work): void {
  for (const [place, { hours, earned }] of earnedByWeek(worker, work).entries()) {
    const record = records[place] as WeekRecord
    record.hours += hours
    record.earned += earned
  }
}

/** A workweek that names its first day. */
export type DatedWeek = WorkWeek & { start: string }

/** The weeks of a line. Those that name no first day are the weeks of the pay period, in order. */
export function datedWeeks(
  line: PayRunLineRow,
  { periodStart, periodEnd }: Pick<PayRun, 'periodStart' | 'periodEnd'>,
): DatedWeek[] {
  const first = firstWorkweek(periodStart, periodEnd)
  return weeksOf(line).map((week, place) => ({ ...week, start: week.start ?? workweekAfter(first, place) }))
}

function postedRecord(db: Books, workerId: number, start: string): WeekRecord {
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
  const found = lines.map((line) => recordsIn(line, start))
  const records = found.flat()
  // The other lines may have workweeks that begin on another weekday, or may not tell theirs. Their hours are found by
  // the days of the timesheet.
  const others = lines.filter((_, place) => !found[place]?.length)
  const logged = value<number>(
    db,
    `SELECT SUM(hours_milli) FROM time_entries
     WHERE pay_run_line_id IN (SELECT value FROM json_each(?)) AND entry_date BETWEEN ? AND date(?, '+6 days')`,
    JSON.stringify(others.map(({ id }) => id)),
    start,
    start,
  )
  return {
    hours: sumOf(records, ({ hours }) => hours),
    earned: sumOf(records, ({ earned }) => earned),
    before: (logged ?? 0) + sumOf(records, ({ before }) => before),
  }
}

type PostedLine = PayRunLineRow & Pick<PayRun, 'periodStart' | 'periodEnd'> & { isLogged: 0 | 1 }

/** What a posted line has paid for a workweek, at the rate of that time. */
function recordsIn(line: PostedLine, start: string): WeekRecord[] {
  // Lines that earlier versions made from a timesheet have only the weeks with hours, and do not say which those are.
  if (line.isLogged && weeksOf(line).some((week) => !week.start)) return []
  const { pay } = Object(parsed(line.frozen_json ?? '')) as { pay?: GrossPay }
  const weeks = datedWeeks(line, line)
  const earned =
    pay &&
    earnedByWeek(
      { payBasis: pay.basis, rate: pay.rate, otExempt: pay.exempt, periodsPerYear: null },
      { weeks, units: line.units_milli, bonus: line.bonus_cents },
    )
  return weeks.flatMap((week, place) => {
    if (week.start !== start) return []
    // Less the overtime that was paid, so that it is not paid again if an earlier part of the week is paid anew.
    const { hours, overtime } = { ...week, ...pay?.weeks[place] }
    const before = week.absent ? 0 : (hours ?? 0) - (overtime ?? 0)
    return [{ hours: 0, earned: 0, ...earned?.[place], before }]
  })
}
