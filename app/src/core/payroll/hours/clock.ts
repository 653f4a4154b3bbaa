/** The clock that somebody runs while they work: one for each worker. Stopping it logs the hours. */
import { dayOf, momentOf } from '../../dates'
import { textOf, wholeFrom } from '../../input'
import { existingJob } from '../../jobs/jobs'
import { type Books, change, row, transact } from '../../ledger/books'
import { existingWorker } from '../workers'
import { logTime, type NewTime } from './time-entries'

export interface RunningClock {
  worker_id: number
  started_at: string
  job_id: number | null
  customer_id: number | null
  item_id: number | null
  description: string
  billable: 0 | 1
  job_code: string | null
  customer_name: string | null
}

export const runningTimer = (db: Books, workerId: number): RunningClock | null =>
  row(
    db,
    `SELECT t.*, j.code AS job_code, c.name AS customer_name
     FROM time_running t LEFT JOIN jobs j ON j.id = t.job_id LEFT JOIN customers c ON c.id = t.customer_id
     WHERE t.worker_id = ?`,
    workerId,
  )

export interface ClockStart
  extends Pick<NewTime, 'workerId' | 'jobId' | 'customerId' | 'itemId' | 'description' | 'billable'> {
  /** The moment it starts at, in place of the present one. */
  now?: string | null
}

/** Starts a worker's clock. If it was running already, it starts again from zero. */
export function startTimer(db: Books, clock: ClockStart): { startedAt: string } {
  const worker = existingWorker(db, clock.workerId)
  if (!worker.active) throw new Error(`${worker.name} is not active.`)
  const job = clock.jobId == null ? null : existingJob(db, clock.jobId)
  const customerId = clock.customerId ?? job?.customer_id ?? null
  const startedAt = clock.now == null ? new Date().toISOString() : textOf(clock.now)
  if (momentOf(startedAt) === null) throw new Error('A clock starts at a time, such as 2026-03-02T14:05:00Z')
  change(
    db,
    `INSERT OR REPLACE INTO time_running
       (worker_id, started_at, job_id, customer_id, item_id, description, billable) VALUES (?, ?, ?, ?, ?, ?, ?)`,
    worker.id,
    startedAt,
    job?.id ?? null,
    customerId,
    clock.itemId ?? null,
    textOf(clock.description).trim(),
    (clock.billable ?? customerId !== null) ? 1 : 0,
  )
  return { startedAt }
}

interface ClockStop {
  workerId: number
  /** The moment it stops at, in place of the present one. */
  now?: string | null
  /** The step that the minutes are rounded to. */
  round?: number | null
}

interface ClockedTime {
  /** The entry that was logged. */
  id: number
  hoursMilli: number
  minutes: number
}

/** Stops a worker's clock and logs its time on the day it started. If the time cannot be logged, the clock runs on. */
export function stopTimer(db: Books, { workerId, now, round }: ClockStop): ClockedTime {
  const clock = runningTimer(db, workerId)
  if (!clock) throw new Error('No clock is running for that worker')
  const started = momentOf(clock.started_at)
  const stopped = now == null ? Date.now() : momentOf(textOf(now))
  if (started === null || stopped === null || stopped < started) throw new Error('The clock stopped before it started')
  const step = wholeFrom(round ?? 1, 'Rounding is a whole number of minutes, 1 to 60', 1, 60)
  const minutes = Math.max(1, Math.round((stopped - started) / (60_000 * step))) * step
  const hoursMilli = Math.round((minutes * 1000) / 60)

  return transact(db, () => {
    const id = logTime(db, {
      workerId: clock.worker_id,
      date: dayOf(started),
      hours: hoursMilli,
      jobId: clock.job_id,
      customerId: clock.customer_id,
      itemId: clock.item_id,
      description: clock.description,
      billable: clock.billable === 1,
    })
    cancelTimer(db, clock.worker_id)
    return { id, hoursMilli, minutes }
  })
}

/** Stops a worker's clock without logging its time. False when none was running. */
export const cancelTimer = (db: Books, workerId: number): boolean =>
  change(db, 'DELETE FROM time_running WHERE worker_id = ?', workerId) > 0
