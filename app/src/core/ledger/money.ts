/** Reads and writes amounts where people type and read them. Everywhere else an amount is a whole number of cents. */
import { textOf } from '../input'

/** Reads an amount, a number being dollars, into cents. */
export function parseMoney(amount: number | string): number {
  return typeof amount === 'number' ? centsOfNumber(amount) : centsOfText(amount)
}

function centsOfNumber(dollars: number): number {
  if (!Number.isFinite(dollars)) throw new Error('Amount is not a finite number')
  return checkedSize(Math.round(Math.abs(dollars) * 100)) * (dollars < 0 ? -1 : 1) || 0
}

function centsOfText(typed: string): number {
  let text = textOf(typed).trim()
  if (!text) throw new Error('Amount is empty')
  let negative = false
  if (text.startsWith('(') && text.endsWith(')')) {
    negative = true
    text = text.slice(1, -1).trim()
  }
  if (text.startsWith('-')) {
    negative = !negative
    text = text.slice(1).trim()
  }
  const digits = text.replace(/[$,\s]/g, '').match(/^(\d*)(?:\.(\d{0,2}))?$/)
  const [units = '', fraction = ''] = digits?.slice(1) ?? []
  if (!units && !fraction) throw new Error(`Not a valid amount: ${typed}`)
  const cents = checkedSize(Number(units + fraction.padEnd(2, '0')))
  return negative && cents ? -cents : cents
}

function checkedSize(cents: number): number {
  if (cents > Number.MAX_SAFE_INTEGER) throw new Error('Amount is too large')
  return cents
}

/** "1,840.50", a negative amount with a minus sign. */
export function formatMoney(cents: number): string {
  if (!Number.isInteger(cents)) throw new Error('formatMoney expects integer cents')
  const digits = String(Math.abs(cents)).padStart(3, '0')
  const units = digits.slice(0, -2).replace(/\B(?=(\d{3})+$)/g, ',')
  return `${cents < 0 ? '-' : ''}${units}.${digits.slice(-2)}`
}

/** "1,840.50", a negative amount in parentheses. */
export const formatAccounting = (cents: number): string => (cents < 0 ? `(${formatMoney(-cents)})` : formatMoney(cents))

/** "1840.50": how sentences about an amount write it. */
export const plainMoney = (cents: number): string => (cents / 100).toFixed(2)
