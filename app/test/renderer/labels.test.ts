import { expect, test } from 'vitest'
import { ordinal } from '../../src/renderer/closing/labels'
import { regularRateCell, weekOf } from '../../src/renderer/payroll/labels'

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
