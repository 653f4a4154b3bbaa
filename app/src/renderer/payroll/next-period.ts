/** Suggests the dates of the next pay run, based on the last one. */
import { daysBetween, monthEnd } from '../../core/dates'
import type { PayRun } from '../../core/payroll/pay/pay-runs'
import { addDays } from '../frame'

type Dates = Pick<PayRun, 'periodStart' | 'periodEnd' | 'payDate'>

/**
 * The dates after the last pay run: a period of the same length, or the next month or half month. If the last run was
 * voided, its own dates, so that it can be replaced.
 */
export function nextPeriod({ periodStart, periodEnd, payDate, status }: Dates & Pick<PayRun, 'status'>): Dates {
  if (status === 'void') return { periodStart, periodEnd, payDate }
  const start = addDays(periodEnd, 1)
  const end = endOf(start, periodStart, periodEnd)
  return { periodStart: start, periodEnd: end, payDate: addDays(end, daysBetween(periodEnd, payDate) ?? 0) }
}

function endOf(start: string, lastStart: string, lastEnd: string): string {
  const month = (date: string) => date.slice(0, 7)
  const day = (date: string) => date.slice(8)
  const isMonthEnd = lastEnd === monthEnd(month(lastEnd))
  if (month(lastStart) === month(lastEnd)) {
    if (day(lastStart) === '16' && isMonthEnd) return `${month(start)}-15`
    if (day(lastStart) === '01' && (isMonthEnd || day(lastEnd) === '15')) return monthEnd(month(start)) ?? start
  }
  return addDays(start, daysBetween(lastStart, lastEnd) ?? 0)
}
