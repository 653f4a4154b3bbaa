import { expect, test } from 'vitest'
import { ordinal } from '../../src/renderer/closing/labels'
import { regularRateCell, weekOf } from '../../src/renderer/payroll/labels'
import { nextPeriod } from '../../src/renderer/payroll/next-period'

test.each([
  ['2026-08-31', '2026-08-31'],
  ['2026-09-06', '2026-08-31'],
  ['2026-01-01', '2025-12-29'],
])('the week of %s starts on Monday %s', (date, monday) => expect(weekOf(date)).toBe(monday))

test('ordinals follow English, the teens included', () => {
  expect([1, 2, 3, 4, 11, 12, 13, 21, 22, 23, 101, 111].map(ordinal).join(' ')).toBe(
    '1st 2nd 3rd 4th 11th 12th 13th 21st 22nd 23rd 101st 111th',
  )
})

test('a pay run shows the range of its rates, leaving out weeks without hours', () => {
  const week = (hours: number, regularRate: number) => ({ hours, regularRate })
  expect(regularRateCell([week(40, 2000), week(40, 2250)])).toBe('20.00–22.50')
  expect(regularRateCell([week(40, 2000), week(0, 0)])).toBe('20.00')
  expect(regularRateCell([])).toBe('')
})

test.each([
  ['2026-03-02 to 2026-03-08, paid 2026-03-10', 'posted', '2026-03-09 to 2026-03-15, paid 2026-03-17'],
  ['2026-02-01 to 2026-02-28, paid 2026-02-28', 'posted', '2026-03-01 to 2026-03-31, paid 2026-03-31'],
  ['2026-02-01 to 2026-02-15, paid 2026-02-16', 'draft', '2026-02-16 to 2026-02-28, paid 2026-03-01'],
  ['2026-02-16 to 2026-02-28, paid 2026-02-28', 'posted', '2026-03-01 to 2026-03-15, paid 2026-03-15'],
  ['2026-03-02 to 2026-03-08, paid 2026-03-10', 'void', '2026-03-02 to 2026-03-08, paid 2026-03-10'],
] as const)('after a pay run from %s that is %s comes one from %s', (last, status, next) => {
  const [periodStart = '', periodEnd = '', payDate = ''] = last.split(/ to |, paid /)
  const run = nextPeriod({ periodStart, periodEnd, payDate, status })
  expect(`${run.periodStart} to ${run.periodEnd}, paid ${run.payDate}`).toBe(next)
})
