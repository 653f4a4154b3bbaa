/**
 * Divides pay periods into workweeks. An impossible date such as 31 June counts as the day after the month's last one.
 */

const DAY_MS = 86_400_000

/** Days since 1 January 1970. */
function dayNumber(date: string): number {
  const [year = 0, month = 0, day = 0] = date.split('-').map(Number)
  return Date.UTC(year, month - 1, day) / DAY_MS
}

const dateOf = (day: number): string => new Date(day * DAY_MS).toISOString().slice(0, 10)

/** The number of workweeks that a pay period counts as, to the nearest whole one, and at least 1. */
export const weeksInPeriod = (periodStart: string, periodEnd: string): number =>
  Math.max(1, Math.round((dayNumber(periodEnd) - dayNumber(periodStart) + 1) / 7))

/** The first day of the workweek that a date lies in. `weekStartsOn` is 0 for Sunday to 6 for Saturday. */
export function workweekOf(date: string, weekStartsOn: number): string {
  // 1 January 1970, day 0, was a Thursday. This is the day number of a first day near it.
  const firstStart = weekStartsOn - 4
  const weeks = Math.floor((dayNumber(date) - firstStart) / 7)
  return dateOf(firstStart + weeks * 7)
}

/** More than the longest pay period has. Another program may give a period that lasts until the year 9999. */
const WEEKS_MAX = 60

/** The first days of all workweeks that overlap a period. */
export function workweeksIn(periodStart: string, periodEnd: string): string[] {
  const first = firstWorkweek(periodStart, periodEnd)
  const count = Math.floor((dayNumber(periodEnd) - dayNumber(first)) / 7) + 1
  return Array.from({ length: Math.min(Math.max(1, count), WEEKS_MAX) }, (_, weeks) => workweekAfter(first, weeks))
}

export const firstWorkweek = (periodStart: string, periodEnd: string): string =>
  workweekOf(periodStart, weekStartIn(periodStart, periodEnd))

/** The first day of the workweek that is some weeks after another. */
export const workweekAfter = (start: string, weeks: number): string => dateOf(dayNumber(start) + weeks * 7)

/**
 * The weekday on which the workweeks of a period start: that of its first day if it has whole weeks, and otherwise
 * Sunday. A month, or its second half, never counts as whole weeks. Otherwise those who pay by them would have other
 * workweeks in some Februaries.
 */
export function weekStartIn(periodStart: string, periodEnd: string): number {
  const [first, last] = [dayNumber(periodStart), dayNumber(periodEnd)]
  const endsMonth = /-(01|16)$/.test(periodStart) && dateOf(last + 1).endsWith('-01')
  return (last - first + 1) % 7 === 0 && !endsMonth ? new Date(first * DAY_MS).getUTCDay() : 0
}
