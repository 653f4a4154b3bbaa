import { beforeEach, expect, test } from 'vitest'
import type { Books } from '../../src/core/ledger/books'
import {
  budgetLines,
  copyBudget,
  createBudget,
  deleteBudget,
  listBudgets,
  setBudgetLine,
  setBudgetYear,
} from '../../src/core/ledger/budgets'
import { budgetVsActual } from '../../src/core/ledger/reporting/budget-report'
import { newBooks } from '../books'
import { post } from './posting'

let db: Books
let budgetId: number
beforeEach(() => {
  db = newBooks()
  budgetId = createBudget(db, { name: ' Plan ', year: 2026 })
})
const set = (accountCode: string, period: string, amount: number) =>
  setBudgetLine(db, { budgetId, accountCode, period, amount })
const amountsOf = (id: number) => budgetLines(db, id).map(({ period, amount_cents }) => [period.slice(5), amount_cents])

test.each([
  [1000000, 83333, 83337],
  [100, 8, 12],
  [18, 2, -4],
  [6, 1, -5],
  [-6, 0, -6],
  [-18, -1, -7],
  [11, 1, 0],
])('a yearly %i is spread as %i a month and %i in December', (annual, monthly, december) => {
  set('6600', '2026-03', 999)
  setBudgetYear(db, { budgetId, accountCode: '6600', year: 2026, annual })
  const months = Array.from({ length: 12 }, (_, index) => [
    String(index + 1).padStart(2, '0'),
    index < 11 ? monthly : december,
  ])
  expect(amountsOf(budgetId)).toEqual(months.filter(([, amount]) => amount !== 0))
})

test('a copy raises every figure and lands in its own year', () => {
  for (const [month, amount] of [12345, 1, -1].entries()) set('4000', `2026-0${month + 1}`, amount)
  const copy = copyBudget(db, { budgetId, name: 'Plan', year: 2027, upliftBp: 500 })
  expect(amountsOf(copy)).toEqual([
    ['01', 12962],
    ['02', 1],
    ['03', -1],
  ])
  expect(amountsOf(copyBudget(db, { budgetId, name: 'More', year: 2027, upliftBp: 5000 }))).toEqual([
    ['01', 18518],
    ['02', 2],
    ['03', -1],
  ])
  expect(listBudgets(db).map(({ name, year, note, lines }) => [name, year, note, lines])).toEqual([
    ['More', 2027, 'Copied from Plan 2026', 3],
    ['Plan', 2027, 'Copied from Plan 2026', 3],
    ['Plan', 2026, '', 3],
  ])
  deleteBudget(db, copy)
  expect(listBudgets(db)).toHaveLength(2)
  expect(() => copyBudget(db, { budgetId, name: 'Plan', year: 2026 })).toThrow('UNIQUE')
})

test('the months that a period touches are compared whole with what moved in it', () => {
  for (const month of ['02', '03', '04', '05', '06']) set('4000', `2026-${month}`, 100000)
  set('6600', '2026-04', 16)
  set('6300', '2026-04', -500)
  post(db, '2026-03-14', ['1000', '4000'], 1)
  post(db, '2026-03-15', ['1000', '4000'], 320000)
  post(db, '2026-05-10', ['6600', '1000'], 15)
  post(db, '2026-05-10', ['6100', '1000'], 10)
  post(db, '2026-05-10', ['4000', '3900'], 320001, { source: 'year_end' })

  expect(budgetVsActual(db, { budgetId, from: '2026-03-15', to: '2026-05-10' })).toMatchObject({
    budget: { id: budgetId, name: 'Plan', year: 2026 },
    months: ['2026-03', '2026-04', '2026-05'],
    revenue: [{ code: '4000', budget: 300000, actual: 320000, variance: 20000, favourable: true, variancePct: 6.7 }],
    expenses: [
      { code: '6100', budget: 0, actual: 10, variance: 10, favourable: false, variancePct: null },
      { code: '6300', budget: -500, actual: 0, variance: 500, favourable: false, variancePct: 100 },
      { code: '6600', budget: 16, actual: 15, variance: -1, favourable: true, variancePct: -6.2 },
    ],
    totals: { netBudget: 300484, netActual: 319975 },
  })
})

test.each([
  ['2026-05-10', '2026-05-01', ['2026-05'], 1],
  ['2026-06-01', '2026-05-31', [], 0],
  ['9999-12-01', '9999-12-31', ['9999-12'], 0],
])('from %s to %s are the months %j', (from, to, months, count) => {
  set('4000', '2026-05', 1)
  const report = budgetVsActual(db, { budgetId, from, to })
  expect(report.months).toEqual(months)
  expect(report.rows).toHaveLength(count)
})

test.each<[string, () => unknown]>([
  ['A budget needs a name', () => createBudget(db, { name: ' ', year: 2026 })],
  ['A budget needs a year', () => createBudget(db, { name: 'x', year: '2026' as unknown as number })],
  ['A budget needs a year', () => createBudget(db, { name: 'x', year: 2201 })],
  ['No budget 9', () => setBudgetYear(db, { budgetId: 9, accountCode: '4000', year: 2026, annual: 5 })],
  ['A budget period is a month, as YYYY-MM', () => set('4000', '2026-13', 5)],
  ['A budget amount must be whole cents', () => set('4000', '2026-12', 5.5)],
  ['No account numbered 4001', () => set('4001', '2026-12', 5)],
  ['1000 Cash in Bank is asset. Budgets are for revenue and expenses.', () => set('1000', '2026-12', 5)],
  [
    'The uplift must be in whole basis points: 5% is 500',
    () => copyBudget(db, { budgetId, name: 'x', year: 2027, upliftBp: 0.5 }),
  ],
  ['A period is needed: from and to, as YYYY-MM-DD', () => budgetVsActual(db, { budgetId, from: '2026-01-01' })],
])('refused: %s', (sentence, attempt) => {
  expect(attempt).toThrow(sentence)
  expect(listBudgets(db)).toMatchObject([{ lines: 0 }])
})
