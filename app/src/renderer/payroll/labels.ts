/** Texts for payroll and time, and the calendar week of timesheets. */
import { dayOf, momentOf } from '../../core/dates'
import { addDays, money, today } from '../frame'

export const KIND_LABEL: Record<string, string> = { employee: 'employee', contractor: 'contractor' }

/** When a clock was started, in local time: "14:05", with the date unless it was today. */
export function clockStart(startedAt: string): string {
  const moment = momentOf(startedAt) ?? 0
  const time = new Date(moment).toTimeString().slice(0, 5)
  return dayOf(moment) === today() ? time : `${time} on ${dayOf(moment)}`
}

/** Weeks start on Monday. */
export const DOW = ['Mon', 'Tue', 'Wed', 'Thu', 'Fri', 'Sat', 'Sun']

/** The Monday of a date's week. */
export function weekOf(date = today()): string {
  const daysSinceMonday = (new Date(date).getUTCDay() + 6) % 7
  return addDays(date, -daysSinceMonday)
}

/** The hourly rate of a line, or the range if its weeks have different rates. */
export function regularRateCell(weeks: readonly { hours: number; regularRate: number }[]): string {
  const rates = weeks.filter(({ hours }) => hours > 0).map(({ regularRate }) => regularRate)
  const [lowest, highest] = [Math.min(...rates), Math.max(...rates)]
  if (!rates.length) return ''
  return lowest === highest ? money(lowest) : `${money(lowest)}–${money(highest)}`
}
