/** Pays workers from their timesheets: finds the hours that no pay run has taken yet, and puts them on a line. */
import { groupedBy } from '../grouping'
import { periodFrom, wholeFrom } from '../input'
import { type Books, change, rows, transact } from '../ledger/books'
import { allocate } from '../ledger/money'
import type { WorkWeek } from './gross-pay'
import { addRunLine } from './run-lines'
import { hoursOf, TIME, type TimeEntryView } from './time-entries'
import { existingWorker } from './workers'
import { weekStartIn, workweekOf } from './workweeks'

export interface TimesheetPeriod {
  workerId: number
  from: string
  to: string
  /** 0 is Sunday. Without it, workweeks start as the period does where it has whole weeks, and otherwise on Sunday. */
  weekStartsOn?: number | null
}

/** Hours are thousandths. */
export interface PayrollHoursReport {
  from: string
  to: string
  weekStartsOn: number
  /** The hours still to be paid, by workweek, in the form that a pay run line takes. */
  weeks: WorkWeek[]
  /** The same workweeks, with the ids of their entries. */
  detail: { start: string; hours: number; ids: number[] }[]
  timeIds: number[]
  totalMilli: number
  alreadyPaidMilli: number
  alreadyPaidEntries: number
  onDraftMilli: number
  onDraftEntries: number
}

/** A worker's hours in a period. Of a workweek that reaches beyond the period, only the days inside count. */
export function payrollHours(db: Books, asked: TimesheetPeriod): PayrollHoursReport {
  const worker = existingWorker(db, asked.workerId)
  const period = periodFrom(asked, 'A pay period needs a from and a to, as YYYY-MM-DD')
  const usual = weekStartIn(period.from, period.to)
  const weekStartsOn = wholeFrom(
    asked.weekStartsOn ?? usual,
    'The week starts on a day 0 (Sunday) to 6 (Saturday)',
    0,
    6,
  )
  const entries = entriesIn(db, { workerId: worker.id, ...period })
  const paid = entries.filter((entry) => entry.paid)
  const onDraft = entries.filter((entry) => entry.on_run && !entry.paid)
  const payable = entries.filter((entry) => !entry.on_run)
  const detail = workweeksOf(payable, weekStartsOn)
  return {
    ...period,
    weekStartsOn,
    weeks: weeksToPay(detail),
    detail,
    timeIds: payable.map(({ id }) => id),
    totalMilli: hoursOf(payable),
    alreadyPaidMilli: hoursOf(paid),
    alreadyPaidEntries: paid.length,
    onDraftMilli: hoursOf(onDraft),
    onDraftEntries: onDraft.length,
  }
}

const entriesIn = (db: Books, { workerId, from, to }: TimesheetPeriod): TimeEntryView[] =>
  rows(
    db,
    `SELECT * FROM ${TIME} WHERE worker_id = ? AND entry_date BETWEEN ? AND ? ORDER BY entry_date, id`,
    workerId,
    from,
    to,
  )

/** Groups entries by workweek. They have to be sorted by date. */
function workweeksOf(entries: TimeEntryView[], weekStartsOn: number): PayrollHoursReport['detail'] {
  const weeks: PayrollHoursReport['detail'] = []
  for (const { id, entry_date, hours_milli } of entries) {
    const start = workweekOf(entry_date, weekStartsOn)
    let week = weeks.at(-1)
    if (week?.start !== start) {
      week = { start, hours: 0, ids: [] }
      weeks.push(week)
    }
    week.hours += hours_milli
    week.ids.push(id)
  }
  return weeks
}

const weeksToPay = (detail: PayrollHoursReport['detail']): WorkWeek[] =>
  detail.map(({ start, hours }) => ({ start, hours }))

export interface TimesheetPay extends TimesheetPeriod {
  runId: number
  /** How many days or units those hours were, in thousandths, for workers who are paid by them. */
  units?: number | null
  /** Cents. */
  bonus?: number | null
  withheld?: number | null
  /** Makes a line for each job in place of a single one, so that each job is told what it cost. */
  byJob?: boolean | null
}

/**
 * Puts somebody's unpaid hours of a period on a draft pay run. Where that takes several lines, the first one's id is
 * returned.
 */
export function payFromTime(db: Books, { runId, units, bonus, withheld, byJob, ...period }: TimesheetPay) {
  const { name, payBasis } = existingWorker(db, period.workerId)
  const isByUnit = payBasis === 'day' || payBasis === 'piece'
  const { weeks, weekStartsOn, timeIds, totalMilli, ...others } = payrollHours(db, period)
  if (!timeIds.length) throw new Error(whyNone(others))
  if (isByUnit && !units) {
    const what = payBasis === 'day' ? 'days' : 'units'
    throw new Error(`${name} is paid by the ${what.slice(0, -1)}. Say how many ${what} those hours were.`)
  }
  const payable = entriesIn(db, period).filter((entry) => !entry.on_run)
  // Each line of a salary pays the whole of it, so there can only be one. It also pays for the hours that nobody
  // logged, so it is put on no job, even if all that were logged have the same.
  const isSplit = byJob && payBasis !== 'salary'
  const parts = isSplit ? [...groupedBy(payable, ({ job_id }) => job_id).values()] : [payable]
  const shares = sharedBy(parts.map(hoursOf), { units, bonus, withheld })

  return transact(db, () => {
    const [lineId] = parts.map((entries, place) => {
      const jobId = isSplit ? entries[0]?.job_id : null
      const ofPart = weeksToPay(workweeksOf(entries, weekStartsOn))
      return payEntries(db, entries, { runId, workerId: period.workerId, jobId, weeks: ofPart, ...shares(place) })
    })
    return { lineId: lineId as number, weeks: weeks.length, hoursMilli: totalMilli, entries: timeIds.length }
  })
}

/** Adds a line to a run, and marks the entries that it pays. */
function payEntries(db: Books, entries: TimeEntryView[], line: Parameters<typeof addRunLine>[1]): number {
  const lineId = addRunLine(db, line)
  change(
    db,
    'UPDATE time_entries SET pay_run_line_id = ? WHERE id IN (SELECT value FROM json_each(?))',
    lineId,
    JSON.stringify(entries.map(({ id }) => id)),
  )
  return lineId
}

type Figures = Pick<TimesheetPay, 'units' | 'bonus' | 'withheld'>

/** Shares out figures by the hours of each line. A single line gets them as they are, and checks them itself. */
function sharedBy(hours: number[], figures: Figures): (place: number) => Figures {
  if (hours.length === 1) return () => figures
  const share = (figure?: number | null) =>
    allocate(wholeFrom(figure ?? 0, 'Units, a bonus and withheld tax are whole figures, zero or more', 0), hours)
  const [units, bonus, withheld] = [share(figures.units), share(figures.bonus), share(figures.withheld)]
  return (place) => ({ units: units[place], bonus: bonus[place], withheld: withheld[place] })
}

function whyNone({
  onDraftEntries,
  alreadyPaidEntries,
}: Pick<PayrollHoursReport, 'onDraftEntries' | 'alreadyPaidEntries'>): string {
  if (onDraftEntries > 0) {
    return `Those hours are already on a pay run that has not been posted yet (${onDraftEntries} entries). Remove that line first if they belong on this one.`
  }
  return alreadyPaidEntries > 0
    ? `Every hour in that period is already on a posted pay run (${alreadyPaidEntries} entries).`
    : 'There are no hours in that period for that worker'
}
