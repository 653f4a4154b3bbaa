/**
 * Notices that the timesheet behind a draft pay run has changed, and takes its new hours. A line keeps those that it was
 * made with until a person says so, and hours that it never takes stay to be paid.
 */
import { groupedBy } from '../../grouping'
import { parsed } from '../../input'
import { type Books, insert, rows, transact, update } from '../../ledger/books'
import { sumOf } from '../../ledger/money'
import type { TimeEntryRow } from '../hours/time-entries'
import { existingWorker, type WorkerView } from '../workers'
import { workweekOf } from '../workweeks'
import type { WorkWeek } from './gross-pay'
import { type PayRunLineRow, updateRunLine, weeksOf } from './run-lines'

/** What a line was made from: the entries of a period, as the timesheet had them. */
export interface Logged {
  from: string
  to: string
  weekStartsOn: number
  entries: LoggedEntry[]
}

type LoggedEntry = Pick<TimeEntryRow, 'id' | 'entry_date' | 'hours_milli'>

/** Somebody whose work on a draft is no longer that of the timesheet. */
export interface ChangedHours {
  name: string
  /** Days are told where they decide the pay, and are others now. */
  unit: 'hours' | 'days'
  /** Thousandths. */
  onRun: number
  logged: number
}

export const changedHours = (db: Books, runId: number): ChangedHours[] =>
  changedLines(db, runId).map(({ line, worker: { name }, weeks }) => {
    const more = sumOf(weeks, ({ moreDays }) => moreDays)
    const onRun = line.units_milli + sumOf(weeksOf(line), ({ units }) => units ?? 0)
    return more
      ? { name, unit: 'days', onRun, logged: onRun + more }
      : { name, unit: 'hours', onRun: hoursIn(weeksOf(line)), logged: hoursIn(weeks) }
  })

/** Gives a draft the present hours of the timesheet. A day that was moved out of its period can be paid in another. */
export const takeChangedHours = (db: Books, { id }: { id: number }): true =>
  transact(db, () => {
    for (const { line, logged, paid, weeks } of changedLines(db, id)) {
      const more = line.units_milli ? sumOf(weeks, ({ moreDays }) => moreDays) : 0
      const units = Math.max(0, line.units_milli + more)
      updateRunLine(db, { id: line.id, patch: { weeks: weeksNow(line, weeks), units } })
      const entries = paid.filter((entry) => isWithin(entry, logged))
      update(db, 'pay_run_lines', line.id, { logged_json: JSON.stringify({ ...logged, entries }) })
      for (const { id } of paid.filter((entry) => !entries.includes(entry))) {
        update(db, 'time_entries', id, { pay_run_line_id: null })
      }
    }
    return true
  })

/** The weeks of a line, with what the timesheet has for those that have changed. */
function weeksNow(line: PayRunLineRow, weeks: LoggedWeek[]): WorkWeek[] {
  const changed = weeks.filter(({ isChanged }) => isChanged)
  const onLine = weeksOf(line)
  const added = changed.filter(({ start }) => !onLine.some((week) => week.start === start))
  return [...onLine, ...added.map(({ start }): WorkWeek => ({ start }))].map((week) => {
    const now = changed.find(({ start }) => start === week.start)
    if (!now) return week
    // Days that belong to no single week are those of the whole line.
    const isOwn = now.moreDays !== 0 && !line.units_milli
    return { ...week, hours: now.hours, ...(isOwn && { units: Math.max(0, (week.units ?? 0) + now.moreDays) }) }
  })
}

/**
 * Leaves to be paid what the lines of a run have not taken, when it is posted. An entry with more hours than it was paid
 * for becomes two. Only an hourly wage has something to pay for them.
 */
export function keepUnpaid(db: Books, runId: number): void {
  for (const { line, worker, logged, paid } of changedLines(db, runId)) {
    let left =
      worker.payBasis === 'hourly' ? hoursOf(paid) - Math.max(hoursOf(logged.entries), hoursIn(weeksOf(line))) : 0
    for (const entry of paid) {
      const before = logged.entries.find(({ id }) => id === entry.id)?.hours_milli ?? 0
      const unpaid = Math.min(left, entry.hours_milli - before)
      if (unpaid <= 0) continue
      left -= unpaid
      const { id, ...same } = entry
      update(db, 'time_entries', id, { hours_milli: entry.hours_milli - unpaid })
      insert(db, 'time_entries', { ...same, hours_milli: unpaid, pay_run_line_id: null })
    }
  }
}

interface ChangedLine {
  line: PayRunLineRow
  worker: WorkerView
  logged: Logged
  /** The entries that count as paid with the line, as they are now. */
  paid: TimeEntryRow[]
  weeks: LoggedWeek[]
}

/** What the timesheet has for a workweek now. */
interface LoggedWeek {
  start: string
  hours: number
  /** How many days more than the line was made with, in thousandths, for somebody who is paid by the day. */
  moreDays: number
  isChanged: boolean
}

/** The lines whose timesheet has changed since they were made from it. */
function changedLines(db: Books, runId: number): ChangedLine[] {
  const made = rows<PayRunLineRow>(db, "SELECT * FROM pay_run_lines WHERE run_id = ? AND logged_json <> ''", runId)
  return made.flatMap((line) => {
    const logged = parsed(line.logged_json) as Logged | null
    if (!Array.isArray(logged?.entries)) return []
    const worker = existingWorker(db, line.worker_id)
    const paid = rows<TimeEntryRow>(db, 'SELECT * FROM time_entries WHERE pay_run_line_id = ? ORDER BY id', line.id)
    const weeks = compared(line, worker, logged, paid)
    return weeks.some(({ isChanged }) => isChanged) ? { line, worker, logged, paid, weeks } : []
  })
}

function compared(line: PayRunLineRow, { payBasis }: WorkerView, logged: Logged, paid: TimeEntryRow[]): LoggedWeek[] {
  const weekOf = ({ entry_date }: LoggedEntry) => workweekOf(entry_date, logged.weekStartsOn)
  const before = groupedBy(logged.entries, weekOf)
  const now = groupedBy(
    paid.filter((entry) => isWithin(entry, logged)),
    weekOf,
  )
  return [...new Set([...before.keys(), ...now.keys()])].sort().map((start) => {
    // Somebody may have put the new figures on the line already.
    const onLine = weeksOf(line).filter((week) => week.start === start)
    const [hours, days] = [hoursOf(now.get(start)), daysOf(now.get(start))]
    const isByDay = payBasis === 'day' && days !== sumOf(onLine, ({ units }) => units ?? 0)
    const moreDays = isByDay ? days - daysOf(before.get(start)) : 0
    const isChanged = moreDays !== 0 || (hours !== hoursOf(before.get(start)) && hours !== hoursIn(onLine))
    return { start, hours, moreDays, isChanged }
  })
}

const isWithin = ({ entry_date }: LoggedEntry, { from, to }: Logged): boolean => from <= entry_date && entry_date <= to

const hoursOf = (entries: LoggedEntry[] = []): number => sumOf(entries, ({ hours_milli }) => hours_milli)

/** In thousandths, as a line has them. */
const daysOf = (entries: LoggedEntry[] = []): number => new Set(entries.map(({ entry_date }) => entry_date)).size * 1000

const hoursIn = (weeks: WorkWeek[]): number => sumOf(weeks, ({ hours }) => hours ?? 0)
