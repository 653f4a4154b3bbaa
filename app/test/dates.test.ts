import { expect, onTestFinished, test, vi } from 'vitest'
import { addDays, dateAfter, daysBetween, monthEnd, now, today } from '../src/core/dates'

test.each([
  ['2026-02-27', 2, '2026-03-01'],
  ['2028-02-28', 1, '2028-02-29'],
  ['2026-01-01', -1, '2025-12-31'],
  ['2026-02-30', 1, null],
  ['9999-12-31', 1, null],
  ['2026-01-01', 1e12, null],
])('%s and %s days make %s', (date, days, later) => {
  expect(dateAfter(date, days)).toBe(later)
  expect(addDays(date, days)).toBe(later ?? date)
})

test('days are counted over leap years, and months end where the calendar says', () => {
  expect(daysBetween('2027-12-31', '2028-12-31')).toBe(366)
  expect(daysBetween('2026-02-31', '2026-03-01')).toBeNull()
  expect([monthEnd('2028-02'), monthEnd('2026-12'), monthEnd('2026-13')]).toEqual(['2028-02-29', '2026-12-31', null])
})

test('today is the day on the wall, while a stored time stays the same wherever it is read', () => {
  onTestFinished(() => {
    vi.useRealTimers()
    vi.unstubAllEnvs()
  })
  vi.useFakeTimers({ now: Date.parse('2026-01-01T07:31:00Z') })
  for (const [zone, day] of [
    ['America/Los_Angeles', '2025-12-31'],
    ['Pacific/Auckland', '2026-01-01'],
  ] as const) {
    vi.stubEnv('TZ', zone)
    expect([today(), now()]).toEqual([day, '2026-01-01 07:31:00'])
  }
})
