/** The workweeks of a pay run in its forms: what their fields are called, and which of them a line pays for. */
import { laterOf } from '../../core/dates'
import type { WorkWeek } from '../../core/payroll/pay/gross-pay'
import type { PayRunView } from '../../core/payroll/pay/run-view'
import type { WorkerView } from '../../core/payroll/workers'
import { addDays } from '../frame'

/** Whether somebody is paid by the day or the unit, so that the hours alone do not tell the pay. */
export const isByUnit = (worker: Pick<WorkerView, 'payBasis'> | null): boolean =>
  worker?.payBasis === 'day' || worker?.payBasis === 'piece'

export function hoursCaption(run: PayRunView, start: string): string {
  const place = wholeWeekOf(run, start)
  if (place === null) return daysIn(run, start)
  return run.weekCount === 1 ? 'Hours worked' : `Week ${place + 1} worked`
}

export function unitsCaption(run: PayRunView, start: string): string {
  const place = wholeWeekOf(run, start)
  if (place === null) return `Days or units from ${laterOf(start, run.periodStart).slice(5)}`
  return run.weekCount === 1 ? 'Days or units' : `Days or units, week ${place + 1}`
}

/** The place of a workweek in the period; null if the period starts or ends within one, so that they need dates. */
function wholeWeekOf({ periodStart, workweeks, weekCount }: PayRunView, start: string): number | null {
  const isCut = workweeks[0] !== periodStart || workweeks.length !== weekCount
  return isCut || !workweeks.includes(start) ? null : workweeks.indexOf(start)
}

/** The days of a workweek that lie in the period: "11-01 to 11-07". */
function daysIn({ periodStart, periodEnd }: PayRunView, start: string): string {
  const end = addDays(start, 6)
  // A line from a timesheet may have weeks outside.
  if (end < periodStart || start > periodEnd) return `week of ${start}`
  const first = laterOf(start, periodStart).slice(5)
  const last = (end > periodEnd ? periodEnd : end).slice(5)
  return first === last ? first : `${first} to ${last}`
}

/**
 * The weeks in which something was worked, so that no other takes a share of the bonus. For a line that has only a
 * bonus, these are the weeks that the person's other lines pay for.
 */
export function weeksToPay<Week extends WorkWeek>(weeks: Week[], workerId: number, { lines }: PayRunView): Week[] {
  const paid = lines.filter((line) => line.workerId === workerId).flatMap(({ pay }) => pay.weeks)
  const worked = weeks.filter(({ hours, units, bonus }) => hours || units || bonus)
  const others = weeks.filter(({ start }) => paid.some((week) => week.start === start && week.hours > 0))
  return [worked, others, weeks].find(({ length }) => length > 0) ?? []
}
