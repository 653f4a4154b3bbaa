import { expect, test } from 'vitest'
import { parseAmount } from '../../src/core/table-files/amounts'
import { detectDateOrder, toIsoDate } from '../../src/core/table-files/dates'

test.each([
  ['(1,234.56)', -123_456],
  ['1234.56 CR', -123_456],
  ['1234.56dr', 123_456],
  ['(1234.56Cr)', -123_456],
  ['1234.56-', -123_456],
  ['-$1,234.56', -123_456],
  ['+ € 1.234,56', 123_456],
  ['1\u00A0234,56', 123_456],
  ['12,50', 1250],
  ['1,234', 123_400],
  ['(-5.00)', 500],
  ['.5', 50],
  ['-0.00', 0],
  ['0.070000000000000007', 7],
  ['1000.2999999999999', 100_030],
  ['90071992547409.91', Number.MAX_SAFE_INTEGER],
  ['90071992547409.92', null],
  ['1.234', null],
  ['1,234,56', null],
  ['1.2.3', null],
  ['-', null],
  ['', null],
  ['12 May', null],
])('%j is money worth %s', (text, cents) => {
  expect(parseAmount(text)).toBe(cents)
})

test.each([
  ['2026-10-05', '2026-10-05'],
  ['2026/1.5', '2026-01-05'],
  ['20261005', '2026-10-05'],
  ['5 Oct 26', '2026-10-05'],
  ['5-October-2026', '2026-10-05'],
  ['Oct 5, 2026', '2026-10-05'],
  ['05/10/2026', '2026-10-05'],
  ['5.10.69', '2069-10-05'],
  ['5-10-70', '1970-10-05'],
  ['31/02/2026', null],
  ['2026-02-31', null],
  ['5 Okt 2026', null],
  ['05/10/2026 late', null],
])('day first, %j is %s', (text, date) => {
  expect(toIsoDate(` ${text} `, 'dmy')).toBe(date)
})

test.each([
  [['05/10/2026', '13/10/2026', 'total'], 'dmy', 'a day above 12 appears first in 1 row(s)', '2026-10-05'],
  [['05/10/2026', '10/13/2026', '10/14/2026'], 'mdy', 'a day above 12 appears second in 2 row(s)', '2026-05-10'],
  [['05/10/2026', '13/10/2026', '10/13/2026'], null, 'the dates contradict each other', '2026-05-10'],
  [['05/10/2026', '2026-10-05'], 'ymd', 'the dates are written year first', '2026-05-10'],
  [['05/10/2026', ''], null, 'every date could be read either way', '2026-05-10'],
] as const)('the order of %j is %s', (column, order, reason, first) => {
  expect(detectDateOrder([...column])).toEqual({ order, reason })
  expect(toIsoDate(column[0], order ?? undefined)).toBe(first)
})
