/** Dates are text, "2026-03-31", and compare as text. */

/** Whether a text has the shape of a date. The day need not exist: "2026-02-31" passes. */
export const isDate = (text: unknown): text is string => typeof text === 'string' && /^\d{4}-\d{2}-\d{2}$/.test(text)

/** Whether a text is a day of the calendar. */
export const isDay = (text: unknown): text is string => isDate(text) && timeOf(text) !== null

/** Today, on this computer's calendar. */
export function today(): string {
  const now = new Date()
  return dateOf(Date.UTC(now.getFullYear(), now.getMonth(), now.getDate()))
}

/** The present moment as SQLite writes it: "2026-03-31 14:05:09", in UTC. */
export const now = (): string => new Date().toISOString().slice(0, 19).replace('T', ' ')

/**
 * A moment in milliseconds, or null for a text that is none. Without a time zone it is read as UTC, which SQLite
 * writes.
 */
export function momentOf(text: string): number | null {
  const [, day, time = '00:00', zone = 'Z'] =
    /^(\d{4}-\d\d-\d\d)(?:[ T]([\d:.]+)(Z|[+-]\d\d:?\d\d)?)?$/i.exec(text) ?? []
  const moment = Date.parse(`${day}T${time}${zone}`)
  return Number.isNaN(moment) ? null : moment
}

/** The day of a moment on this computer's calendar. */
export function dayOf(moment: number): string {
  const time = new Date(moment)
  return dateOf(Date.UTC(time.getFullYear(), time.getMonth(), time.getDate()))
}

/** The longest term in days. A longer one could lead past the last date that can be worked out. */
export const DAYS_MAX = 1_000_000

/** The day some days after another, or before it if `days` is negative. What is no day stays as it is. */
export const addDays = (day: string, days: number): string => dateAfter(day, days) ?? day

/** The same for what was typed: null when either is no day of the calendar, or beyond the year 9999. */
export function dateAfter(date: string, days: number): string | null {
  const day = new Date((timeOf(date) ?? Number.NaN) + days * 86_400_000)
  return day.getUTCFullYear() <= 9999 ? dateOf(day.getTime()) : null
}

/** For sorting by date, the earliest first. */
export const compareDates = (one: string, other: string): number => (one < other ? -1 : one > other ? 1 : 0)

export const laterOf = (date: string, other: string): string => (date > other ? date : other)

/** Whole days from one date to another, below 0 when the second is earlier; null when either is no calendar day. */
export function daysBetween(from: string, to: string): number | null {
  const [start, end] = [timeOf(from), timeOf(to)]
  return start === null || end === null ? null : Math.round((end - start) / 86_400_000)
}

/** The end of the month before that of a day. */
export const lastMonthEnd = (day: string): string => addDays(`${day.slice(0, 7)}-01`, -1)

/** The last day of a month, "2026-02" giving "2026-02-28"; null for a month that no year has. */
export function monthEnd(month: string): string | null {
  const first = timeOf(`${month}-01`)
  if (first === null) return null
  const day = new Date(first)
  return dateOf(Date.UTC(day.getUTCFullYear(), day.getUTCMonth() + 1, 0))
}

function timeOf(date: string): number | null {
  if (!isDate(date)) return null
  const time = Date.parse(`${date}T00:00:00Z`)
  // Some engines roll 31 February over into March; such a day counts as none.
  return Number.isNaN(time) || dateOf(time) !== date ? null : time
}

const dateOf = (time: number): string => new Date(time).toISOString().slice(0, 10)
