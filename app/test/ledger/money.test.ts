import { expect, test } from 'vitest'
import { formatAccounting, formatMoney, parseMoney } from '../../src/core/ledger/money'

test.each<[number | string, number]>([
  ['1,840.00', 184000],
  ['$ 1 840', 184000],
  ['1840.', 184000],
  ['.5', 50],
  ['(45.50)', -4550],
  ['-45.5', -4550],
  ['(-45.50)', 4550],
  ['12,50', 125000],
  ['90071992547409.91', Number.MAX_SAFE_INTEGER],
  [1840.5, 184050],
  [-0.5, -50],
  [0.125, 13],
])('%s is read as %s cents', (typed, cents) => expect(parseMoney(typed)).toBe(cents))

test.each([
  ['', 'Amount is empty'],
  ['1840.505', 'Not a valid amount: 1840.505'],
  ['+5', 'Not a valid amount: +5'],
  ['1e3', 'Not a valid amount: 1e3'],
  ['-(45)', 'Not a valid amount: -(45)'],
  ['.', 'Not a valid amount: .'],
  ['90071992547409.92', 'Amount is too large'],
  [Number.NaN, 'Amount is not a finite number'],
])('%s is refused', (typed, sentence) => expect(() => parseMoney(typed)).toThrow(sentence))

test.each([
  [184000, '1,840.00', '1,840.00'],
  [-5, '-0.05', '(0.05)'],
  [0, '0.00', '0.00'],
  [123456789, '1,234,567.89', '1,234,567.89'],
  [-99999, '-999.99', '(999.99)'],
])('%s cents are written as %s', (cents, money, accounting) => {
  expect(formatMoney(cents)).toBe(money)
  expect(formatAccounting(cents)).toBe(accounting)
})
