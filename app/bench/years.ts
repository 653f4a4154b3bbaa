/** The ten years that are measured, up to today. */
import { addDays, monthEnd, today } from '../src/core/dates'

const DAYS = 3652

/** How many times as much as usual has happened in them: a number given to the command. */
export const SIZE = Number(process.argv.slice(2).find(isNumber) ?? 1)

export function isNumber(word: string): boolean {
  return /^\d+$/.test(word)
}

/** Whom the company trades with. Their ids are 1 and up. */
export const CUSTOMERS = 800
export const VENDORS = 120

/** The day on which something happened that came to pass so many times, evenly over the years. */
export const dayOf = (place: number, times: number): string =>
  addDays(today(), 1 - DAYS + Math.floor((place * DAYS) / times)) as string

/** The places of what came to pass so many times. */
export const times = (many: number): number[] => Array.from({ length: many }, (_, place) => place)

const monthsAgo = (months: number): string => {
  const [year = 0, month = 0] = today().split('-').map(Number)
  const counted = year * 12 + month - 1 - months
  return `${Math.floor(counted / 12)}-${String((counted % 12) + 1).padStart(2, '0')}`
}

export interface Span {
  from: string
  to: string
}

/** A whole month; the last one is 1 month ago. */
export function month(ago: number): Span {
  const named = monthsAgo(ago)
  return { from: `${named}-01`, to: monthEnd(named) as string }
}

export const LAST_YEAR: Span = { from: month(12).from, to: month(1).to }
export const THIS_YEAR = Number(today().slice(0, 4))
