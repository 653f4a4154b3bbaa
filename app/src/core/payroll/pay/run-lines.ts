/** The lines of a pay run that is still a draft: who is paid, for what work, and what is withheld. */
import { dayFrom, priceFrom, textOf } from '../../input'
import { existingJob } from '../../jobs/jobs'
import { type Books, change, insert, type NamedValues, row, transact, update, value } from '../../ledger/books'
import { existingWorker } from '../workers'
import { computeLine, type WorkWeek } from './gross-pay'
import { existingPayRun, releaseHours } from './pay-runs'

export interface PayRunLineRow {
  id: number
  run_id: number
  worker_id: number
  /** What the work was for, in words. */
  job: string
  weeks_json: string
  logged_json: string
  units_milli: number
  bonus_cents: number
  withheld_cents: number
  frozen_json: string | null
  sort_order: number
  /** The job that the work is costed to. */
  job_id: number | null
  class_id: number | null
}

/** What a line is made from. */
export interface LineRequest {
  workerId: number
  /** What the work was for, in words; the job's code if left out. */
  job?: string | null
  jobId?: number | null
  weeks?: WorkWeek[] | null
  /** Thousandths of a day or a unit. */
  units?: number | null
  /** Cents. */
  bonus?: number | null
  /** Cents, typed in: nothing here works out what to withhold. */
  withheld?: number | null
}

export function addRunLine(db: Books, { runId, ...line }: LineRequest & { runId: number }): number {
  const run = existingPayRun(db, runId)
  if (run.status !== 'draft') throw new Error('That pay run has been posted; start a new one')
  const last = value<number>(db, 'SELECT MAX(sort_order) FROM pay_run_lines WHERE run_id = ?', run.id) ?? 0
  return insert(db, 'pay_run_lines', { run_id: run.id, sort_order: last + 1, ...checkLine(db, line) })
}

interface LineChange {
  id: number
  /** Changes only the fields that it has. Null removes the job. */
  patch?: Partial<LineRequest> | null
}

/** The present values of a draft's line, in the form in which `updateRunLine` takes them. */
export function lineAsGiven(db: Books, id: number): Partial<LineRequest> | null {
  if (!getLine(db, id)) return null
  const line = lineOfDraft(db, id, 'changed')
  return { weeks: weeksOf(line), units: line.units_milli, bonus: line.bonus_cents, withheld: line.withheld_cents }
}

export function updateRunLine(db: Books, { id, patch: given }: LineChange): number {
  const line = lineOfDraft(db, id, 'changed')
  const patch = given ?? {}
  const changed = checkLine(db, {
    workerId: patch.workerId ?? line.worker_id,
    job: patch.job === undefined ? line.job : patch.job,
    jobId: patch.jobId === undefined ? line.job_id : patch.jobId,
    weeks: patch.weeks ?? weeksOf(line),
    units: patch.units ?? line.units_milli,
    bonus: patch.bonus ?? line.bonus_cents,
    withheld: patch.withheld ?? line.withheld_cents,
  })
  return transact(db, () => {
    // Otherwise the first worker's hours would count as paid with the pay of the second.
    if (changed.worker_id !== line.worker_id) releaseHours(db, 'id', line.id)
    update(db, 'pay_run_lines', line.id, changed)
    return line.id
  })
}

/** Removes a line from its run. Its logged hours can then be paid on another run. */
export function removeRunLine(db: Books, id: number): true {
  const line = lineOfDraft(db, id, 'removed')
  return transact(db, () => {
    releaseHours(db, 'id', line.id)
    change(db, 'DELETE FROM pay_run_lines WHERE id = ?', line.id)
    return true
  })
}

const getLine = (db: Books, id: number): PayRunLineRow | null => row(db, 'SELECT * FROM pay_run_lines WHERE id = ?', id)

function lineOfDraft(db: Books, id: number, deed: 'changed' | 'removed'): PayRunLineRow {
  const line = getLine(db, id)
  if (!line) throw new Error(`No pay run line ${id}`)
  if (existingPayRun(db, line.run_id).status === 'draft') return line
  throw new Error(`That pay run has been posted; nothing in it can be ${deed}`)
}

/** Checks a line, and returns it as its table stores it. */
function checkLine(db: Books, line: LineRequest): NamedValues {
  const worker = existingWorker(db, line.workerId)
  const withheld = priceFrom(line.withheld ?? 0, 'Withholding has to be whole cents, zero or more')
  if (withheld > 0 && worker.kind === 'contractor') {
    throw new Error('A contractor has no withholding. If tax is being withheld, they are not a contractor.')
  }
  const weeks = Array.isArray(line.weeks) ? line.weeks.map((week) => week ?? {}) : []
  for (const { start } of weeks) if (start != null) weekStartFrom(start)
  const work = { weeks, units: line.units ?? 0, bonus: line.bonus ?? 0 }
  checkWithheld(withheld, computeLine(worker, work).gross)
  const job = line.jobId == null ? null : existingJob(db, line.jobId)
  return {
    worker_id: worker.id,
    job: textOf(line.job).trim() || (job?.code ?? ''),
    job_id: job?.id ?? null,
    weeks_json: JSON.stringify(weeks),
    units_milli: work.units,
    bonus_cents: work.bonus,
    withheld_cents: withheld,
  }
}

export const weekStartFrom = (start: unknown): string =>
  dayFrom(start, 'A workweek begins on a day of the calendar, as YYYY-MM-DD')

export function checkWithheld(withheld: number, gross: number): void {
  if (withheld > gross) throw new Error('Withholding is more than the gross pay')
}

export const weeksOf = ({ weeks_json }: PayRunLineRow): WorkWeek[] => JSON.parse(weeks_json || '[]')
