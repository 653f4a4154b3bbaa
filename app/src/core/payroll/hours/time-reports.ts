/** Reports on logged hours: for each job, for each worker, and the weekdays on which somebody logged none. */
import { addDays, daysBetween } from '../../dates'
import { dayFrom, wholeFrom } from '../../input'
import type { JobStatus } from '../../jobs/jobs'
import { type Books, rows } from '../../ledger/books'
import { bothEnds, type Period } from '../../ledger/ranges'
import { percentage } from '../percentage'
import type { PayBasis, WorkerKind } from '../workers'
import { isWanted, TIME, type TimeFilters } from './time-entries'

interface TimeOfJob {
  job_id: number
  job_code: string
  job_name: string
  status: JobStatus
  hours_milli: number
  billable_milli: number
  unbilled_milli: number
  unbilled_cents: number
  entries: number
}

/** The hours of each job, the most first. */
export const timeByJob = (db: Books, filters: Pick<TimeFilters, 'from' | 'to' | 'jobId'> = {}): TimeOfJob[] =>
  rows(
    db,
    `SELECT job_id, j.code AS job_code, j.name AS job_name, j.status, SUM(hours_milli) AS hours_milli,
       SUM(hours_milli * billable) AS billable_milli, SUM(hours_milli * (billable AND NOT billed)) AS unbilled_milli,
       SUM(value_cents * (billable AND NOT billed)) AS unbilled_cents, COUNT(*) AS entries
     FROM ${TIME} t JOIN jobs j ON j.id = t.job_id
     WHERE ${isWanted('t', filters)} GROUP BY job_id ORDER BY hours_milli DESC, j.code`,
    { ...filters },
  )

interface Utilisation {
  worker_id: number
  name: string
  kind: WorkerKind
  pay_basis: PayBasis
  pay_rate: number
  bill_rate: number
  hours_milli: number
  billable_milli: number
  billable_cents: number
  /** Null for somebody who logged nothing. */
  utilisationPct: number | null
  /** The billing rate less the pay for an hour; null where one of the two is no hourly rate. */
  marginPerHour: number | null
}

/** For each worker, how much of the logged time was billable, and how far the billing rate exceeds the pay. */
export function utilisation(db: Books, asked: Period): Utilisation[] {
  const period = bothEnds(asked, 'Utilisation needs a period: from and to')
  return rows<Omit<Utilisation, 'utilisationPct' | 'marginPerHour'>>(
    db,
    `SELECT w.id AS worker_id, w.name, w.kind, pay_basis, w.rate_cents AS pay_rate, bill_rate_cents AS bill_rate,
       IFNULL(SUM(hours_milli), 0) AS hours_milli, IFNULL(SUM(hours_milli * billable), 0) AS billable_milli,
       IFNULL(SUM(hours_milli * t.rate_cents / 1000 * billable), 0) AS billable_cents
     FROM workers w LEFT JOIN time_entries t ON t.worker_id = w.id AND entry_date BETWEEN @from AND @to
     WHERE w.active GROUP BY w.id ORDER BY w.name COLLATE NOCASE, w.id`,
    period,
  ).map((worker) => ({
    ...worker,
    utilisationPct: percentage(worker.billable_milli, worker.hours_milli),
    marginPerHour: worker.pay_basis === 'hourly' && worker.bill_rate > 0 ? worker.bill_rate - worker.pay_rate : null,
  }))
}

interface MissingTimesheet {
  workerId: number
  name: string
  missing: string[]
}

const BAD_PERIOD = 'A period needs a from and a to, as YYYY-MM-DD'
/** Ten years. The limit is needed because every day may be listed for every employee. */
const DAYS_MAX = 3653

/**
 * The employees who logged less than `minMilli` on some weekday, with those days. Days off are listed too: nothing
 * tells them apart.
 */
export function missingTimesheets(db: Books, asked: { from: string; to: string; minMilli?: number | null }) {
  const days = weekdaysIn(dayFrom(asked.from, BAD_PERIOD), dayFrom(asked.to, BAD_PERIOD))
  const minMilli = wholeFrom(asked.minMilli ?? 1, 'The least hours of a day have to be whole thousandths')
  const logged = rows<{ worker_id: number; name: string; days: string }>(
    db,
    `SELECT w.id AS worker_id, w.name, json_group_array(entry_date) AS days
     FROM workers w LEFT JOIN (
       SELECT worker_id, entry_date FROM time_entries WHERE entry_date BETWEEN @from AND @to
       GROUP BY worker_id, entry_date HAVING SUM(hours_milli) >= @minMilli) t ON t.worker_id = w.id
     WHERE w.active AND w.kind = 'employee' GROUP BY w.id ORDER BY w.name COLLATE NOCASE, w.id`,
    { from: asked.from, to: asked.to, minMilli },
  )
  return logged.flatMap(({ worker_id, name, days: json }): MissingTimesheet[] => {
    const there = new Set(JSON.parse(json))
    const missing = days.filter((day) => !there.has(day))
    return missing.length ? [{ workerId: worker_id, name, missing }] : []
  })
}

function weekdaysIn(from: string, to: string): string[] {
  const last = daysBetween(from, to) ?? 0
  if (last > DAYS_MAX) throw new Error(BAD_PERIOD)
  return Array.from({ length: Math.max(0, last + 1) }, (_, day) => addDays(from, day)).filter(
    (day) => new Date(day).getUTCDay() % 6 !== 0,
  )
}
