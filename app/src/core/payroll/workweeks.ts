/** Counts pay periods in workweeks. A day that its month does not have counts on into the next one. */

const DAY_MS = 86_400_000

/** Days since 1 January 1970. */
function dayNumber(date: string): number {
  const [year = 0, month = 0, day = 0] = date.split('-').map(Number)
  return Date.UTC(year, month - 1, day) / DAY_MS
}

/** How many workweeks a pay period is taken for: to the nearest, and at least one. */
export const weeksInPeriod = (periodStart: string, periodEnd: string): number =>
  Math.max(1, Math.round((dayNumber(periodEnd) - dayNumber(periodStart) + 1) / 7))

/** The first day of a date's workweek, which starts on a weekday from 0, Sunday, to 6. */
export function workweekOf(date: string, weekStartsOn: number): string {
  // The first day of 1970 was a Thursday, so the weeks that start on one are counted from 0.
  const firstStart = weekStartsOn - 4
  const weeks = Math.floor((dayNumber(date) - firstStart) / 7)
  return new Date((firstStart + weeks * 7) * DAY_MS).toISOString().slice(0, 10)
}
