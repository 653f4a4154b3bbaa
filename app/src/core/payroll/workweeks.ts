/** Counts pay periods in workweeks. A day that its month does not have counts on into the next one. */

const DAY_MS = 86_400_000

/** Days since 1 January 1970. */
function dayNumber(date: string): number {
  const [year = 0, month = 0, day = 0] = date.split('-').map(Number)
  return Date.UTC(year, month - 1, day) / DAY_MS
}

const dateOf = (day: number): string => new Date(day * DAY_MS).toISOString().slice(0, 10)

/** How many workweeks a pay period is taken for: to the nearest, and at least one. */
export const weeksInPeriod = (periodStart: string, periodEnd: string): number =>
  Math.max(1, Math.round((dayNumber(periodEnd) - dayNumber(periodStart) + 1) / 7))

/** The first day of a date's workweek, which starts on a weekday from 0, Sunday, to 6. */
export function workweekOf(date: string, weekStartsOn: number): string {
  // The first day of 1970 was a Thursday, so the weeks that start on one are counted from 0.
  const firstStart = weekStartsOn - 4
  const weeks = Math.floor((dayNumber(date) - firstStart) / 7)
  return dateOf(firstStart + weeks * 7)
}

/** The first days of the workweeks that a period has a part in. */
export function workweeksIn(periodStart: string, periodEnd: string): string[] {
  const first = firstWorkweek(periodStart, periodEnd)
  const count = Math.floor((dayNumber(periodEnd) - dayNumber(first)) / 7) + 1
  return Array.from({ length: Math.max(1, count) }, (_, weeks) => workweekAfter(first, weeks))
}

export const firstWorkweek = (periodStart: string, periodEnd: string): string =>
  workweekOf(periodStart, weekStartIn(periodStart, periodEnd))

/** The first day of the workweek that comes so many weeks after another. */
export const workweekAfter = (start: string, weeks: number): string => dateOf(dayNumber(start) + weeks * 7)

/** The weekday that the workweeks of a period start on: its own first one where it has whole weeks, and otherwise Sunday. */
export function weekStartIn(periodStart: string, periodEnd: string): number {
  const [first, days] = [dayNumber(periodStart), dayNumber(periodEnd) - dayNumber(periodStart) + 1]
  return days % 7 === 0 ? new Date(first * DAY_MS).getUTCDay() : 0
}
