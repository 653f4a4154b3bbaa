/** The days on which people and banks work. */
import { addDays, daysBetween, monthEnd } from '../../src/core/dates'

export const daysAfter = (day: string, days: number): string => addDays(day, days)

/** How far two days are from each other. */
export const daysApart = (one: string, other: string): number => Math.abs(daysBetween(one, other) as number)

/** The first day of the month that begins so many months later. */
export const monthAfter = (day: string, months: number): string =>
  months ? monthAfter(daysAfter(monthEnd(day.slice(0, 7)) as string, 1), months - 1) : `${day.slice(0, 8)}01`

/** The day that is so many working days later. Without any, it is the next one on which the bank works. */
export function workingDay(day: string, later: number, holidays: string[]): string {
  const isOpen = (date: string) => new Date(date).getUTCDay() % 6 !== 0 && !holidays.includes(date)
  if (!later && isOpen(day)) return day
  const next = daysAfter(day, 1)
  return workingDay(next, later && isOpen(next) ? later - 1 : later, holidays)
}
