/** What credit notes are asked for, those given to customers and those had from vendors. */
import { isDate } from '../dates'
import { textOf } from '../input'

export function requireDate(date: unknown, what: string): string {
  const text = textOf(date)
  if (!isDate(text)) throw new Error(`${what} must be a date, as YYYY-MM-DD`)
  return text
}

export function requireReason(reason: unknown): string {
  const text = textOf(reason).trim()
  if (!text) throw new Error('Say what the credit is for. A credit nobody explained is a credit nobody can audit')
  return text
}
