/** The ten years up to today, and how events are spread over them. */
import { addDays, monthEnd, today } from '../src/core/dates'

const DAYS = 3652

/** The size of the books, as a multiple of the usual. It can be given on the command line. */
export const SIZE = Number(process.argv.slice(2).find(isNumber) ?? 1)

export function isNumber(word: string): boolean {
  return /^\d+$/.test(word)
}

/** The numbers of customers and vendors. Their ids start at 1. */
export const CUSTOMERS = 800
export const VENDORS = 120

/** The date of one of many events that are spread evenly over the years. */
export const dayOf = (place: number, times: number): string =>
  addDays(today(), 1 - DAYS + Math.floor((place * DAYS) / times)) as string

/** The numbers from 0 up to `many`, one for each event. */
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

/** A whole calendar month. `month(1)` is the last one. */
export function month(ago: number): Span {
  const named = monthsAgo(ago)
  return { from: `${named}-01`, to: monthEnd(named) as string }
}

export const LAST_YEAR: Span = { from: month(12).from, to: month(1).to }
export const THIS_YEAR = Number(today().slice(0, 4))
