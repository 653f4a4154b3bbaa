import { expect, test } from 'vitest'
import {
  allocate,
  formatAccounting,
  formatMoney,
  lineAmount,
  parseMoney,
  shareHalfAway,
  shareHalfUp,
  taxAmount,
} from '../../src/core/ledger/money'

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

const MOST = Number.MAX_SAFE_INTEGER

test.each([
  [5, 1, 2, 3, 3],
  [-5, 1, 2, -3, -2],
  [-5, 3, 10, -2, -1],
  [-4, 1, 3, -1, -1],
  [-1, 1, 3, 0, 0],
  [MOST, 7, 7, MOST, MOST],
  [MOST, 1, 2, 4_503_599_627_370_496, 4_503_599_627_370_496],
  [-MOST, MOST, MOST, -MOST, -MOST],
])('of %i cents, %i in %i are %i with halves going away from zero, and %i with halves going up', (...figures) => {
  const [cents, part, whole, away, up] = figures
  expect([shareHalfAway(cents, part, whole), shareHalfUp(cents, part, whole)]).toEqual([away, up])
})

test.each([
  [100, [1, 1, 1], [34, 33, 33]],
  [-100, [1, 1, 1], [-34, -33, -33]],
  [10, [1, 4, 10], [1, 3, 6]],
  [7, [0, 5], [0, 7]],
  [5, [0, 0], [0, 0]],
  [MOST, [MOST - 1, 1], [MOST - 1, 1]],
])('%i over the weights %j is shared out as %j', (total, weights, shares) =>
  expect(allocate(total, weights)).toEqual(shares),
)

test.each([
  [2500, 333, 833],
  [500, 1, 1],
  [499, 1, 0],
  [1500, -1, -2],
  [MOST, 1000, MOST],
])('%i thousandths at %i cents come to %i cents', (qty, price, amount) => expect(lineAmount(qty, price)).toBe(amount))

test.each([
  [12345, 825, 1018],
  [5, 1000, 1],
  [4, 1000, 0],
  [-5, 1000, -1],
])('the tax on %i cents at %i basis points is %i cents', (base, rate, tax) => expect(taxAmount(base, rate)).toBe(tax))
