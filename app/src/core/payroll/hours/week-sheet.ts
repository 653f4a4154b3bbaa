/** The people who log time, and the week of one of them, day by day. */
import { addDays } from '../../dates'
import { dayFrom } from '../../input'
import { type Books, rows, value } from '../../ledger/books'
import { FLSA_WEEK_MILLI } from '../pay/gross-pay'
import { existingWorker, type WorkerView } from '../workers'
import { hoursOf, listTime, type TimeEntryView } from './time-entries'

/** The workers to log time for. Their pay is left out, since people who log time may not see it. */
export const timeWorkers = (db: Books): Pick<WorkerView, 'id' | 'name' | 'kind'>[] =>
  rows(db, 'SELECT id, name, kind FROM workers WHERE active ORDER BY name COLLATE NOCASE, id')

/** Hours are thousandths. */
interface WeekSheet {
  /** With the worker's billing rate, in cents per hour. */
  worker: Pick<WorkerView, 'id' | 'name' | 'kind'> & { billRate: number }
  weekStart: string
  days: string[]
  /** The entries of each day, the last logged first. */
  entries: Record<string, TimeEntryView[]>
  totalMilli: number
  billableMilli: number
  overFortyMilli: number
}

/** The seven days from a date on, whatever weekday that is. */
export function weekSheet(db: Books, asked: { workerId: number; weekStart: string }): WeekSheet {
  const { id, name, kind } = existingWorker(db, asked.workerId)
  const weekStart = dayFrom(asked.weekStart, 'A week starts on a date, as YYYY-MM-DD')
  const days = Array.from({ length: 7 }, (_, day) => addDays(weekStart, day))
  const found = listTime(db, { workerId: id, from: weekStart, to: days[6], limit: -1 })
  const totalMilli = hoursOf(found)
  return {
    worker: { id, name, kind, billRate: value(db, 'SELECT bill_rate_cents FROM workers WHERE id = ?', id) ?? 0 },
    weekStart,
    days,
    entries: Object.fromEntries(days.map((day) => [day, found.filter(({ entry_date }) => entry_date === day)])),
    totalMilli,
    billableMilli: hoursOf(found.filter(({ billable }) => billable)),
    overFortyMilli: Math.max(0, totalMilli - FLSA_WEEK_MILLI),
  }
}
