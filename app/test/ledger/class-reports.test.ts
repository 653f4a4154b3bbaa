import { beforeEach, expect, test } from 'vitest'
import { type Books, change } from '../../src/core/ledger/books'
import { archiveClass, createClass } from '../../src/core/ledger/classes'
import { reverseEntry } from '../../src/core/ledger/journal'
import { classCoverage } from '../../src/core/ledger/reporting/class-coverage'
import { balanceSheetByClass, classIncomeStatement, profitByClass } from '../../src/core/ledger/reporting/class-reports'
import { newBooks } from '../books'
import { post } from './posting'

const may = { from: '2026-05-01', to: '2026-05-31' }
let db: Books
let texas: number
let dallas: number
let closed: number
beforeEach(() => {
  db = newBooks()
  texas = createClass(db, { code: 'TEXAS', name: 'Texas' })
  dallas = createClass(db, { code: 'DALLAS', name: 'Dallas', parentId: texas })
  closed = createClass(db, { code: 'OLD', name: 'Old shop' })
  post(db, '2026-05-01', ['1000', '4000'], 60000, { classId: dallas })
  post(db, '2026-05-02', ['6600', '1000'], 10000, { classId: texas })
  post(db, '2026-05-03', ['6600', '1000'], 5000, { classId: closed })
  post(db, '2026-05-04', ['6100', '1000'], 25000, { memo: 'Fees' })
  post(db, '2026-05-31', ['4000', '3900'], 60000, { source: 'year_end' })
  archiveClass(db, closed)
})

test('the columns add up to the plain statement, with an archived class where it has lines', () => {
  const report = profitByClass(db, may)
  expect(report.columns.map(({ code, depth, netIncome }) => [code, depth, netIncome])).toEqual([
    ['DALLAS', 1, 60000],
    ['OLD', 0, -5000],
    ['TEXAS', 0, -10000],
  ])
  expect(report).toMatchObject({
    unclassified: { classId: null, code: '—', netIncome: -25000 },
    totals: { totalRevenue: 60000, totalExpenses: 40000, netIncome: 20000 },
    plain: { netIncome: 20000 },
    tiesBack: true,
    coveragePct: 75,
  })
  expect(report.rows).toEqual([
    { code: '4000', name: 'Sales', side: 'revenue', cells: { [dallas]: 60000 } },
    { code: '6100', name: 'Bank Charges', side: 'expenses', cells: { none: 25000 } },
    { code: '6600', name: 'Rent', side: 'expenses', cells: { [texas]: 10000, [closed]: 5000 } },
  ])
  expect(profitByClass(db, { from: '2026-06-01', to: '2026-06-30' })).toMatchObject({
    columns: [{ code: 'DALLAS' }, { code: 'TEXAS' }],
    rows: [],
    tiesBack: true,
    coveragePct: null,
  })
})

test('rolled up, a class holds what lies under it', () => {
  const { columns, tiesBack } = profitByClass(db, { ...may, rollUp: true })
  expect(columns.map(({ code, netIncome }) => [code, netIncome])).toEqual([
    ['OLD', -5000],
    ['TEXAS', 50000],
  ])
  expect(tiesBack).toBe(true)
  expect(classIncomeStatement(db, { classId: texas, ...may })).toMatchObject({ rollUp: true, netIncome: 50000 })
  expect(classIncomeStatement(db, { classId: texas, ...may, rollUp: false })).toMatchObject({
    class: { code: 'TEXAS' },
    netIncome: -10000,
  })
})

test('lines with a class that does not exist are reported as a gap', () => {
  change(db, 'UPDATE journal_lines SET class_id = 99 WHERE class_id = ? AND debit_cents > 0', texas)
  expect(profitByClass(db, may)).toMatchObject({
    tiesBack: false,
    gap: { revenue: 0, expenses: -10000, netIncome: 10000 },
  })
  expect(classCoverage(db, may)).toMatchObject({ orphanLines: 1, taggedCents: 75000 })
})

test('coverage weighs every line earned or spent, and lists the largest without a class', () => {
  const part = post(db, '2026-05-05', ['6600', '6100'], 30000)
  change(db, 'UPDATE journal_lines SET class_id = ? WHERE entry_id = ? AND credit_cents > 0', dallas, part)
  expect(classCoverage(db, may)).toEqual({
    ...may,
    taggedCents: 105000,
    totalCents: 160000,
    pct: 66,
    orphanLines: 0,
    biggestUnclassified: [
      { entry_id: part, entry_date: '2026-05-05', memo: '', size: 30000 },
      { entry_id: 4, entry_date: '2026-05-04', memo: 'Fees', size: 25000 },
    ],
  })
})

test('what was taken back in the same period needs no class', () => {
  const listed = (period = may) => classCoverage(db, period).biggestUnclassified.map(({ entry_id }) => entry_id)
  const before = listed()
  const mistake = post(db, '2026-05-05', ['6600', '1000'], 90000)
  const reversal = reverseEntry(db, mistake, { date: '2026-05-20' })
  expect(listed()).toEqual(before)
  // In a part of the period each counts by itself.
  expect(listed({ from: '2026-05-20', to: '2026-05-31' })).toEqual([reversal])
  reverseEntry(db, reversal, { date: '2026-05-21' })
  expect(listed()).toEqual([mistake, ...before])
})

test('a class may stand out of balance, the whole may not', () => {
  change(db, 'UPDATE journal_lines SET class_id = NULL WHERE class_id = ? AND credit_cents > 0', texas)
  const report = balanceSheetByClass(db, { asOf: '2026-05-31' })
  expect(report.columns.map(({ code, earnings, outOfBalance }) => [code, earnings, outOfBalance])).toEqual([
    ['DALLAS', 60000, 0],
    ['OLD', -5000, 0],
    ['TEXAS', -10000, 10000],
  ])
  expect(report).toMatchObject({
    unclassified: { equity: [{ code: '3900', amount: 60000 }], earnings: -85000, outOfBalance: -10000 },
    whole: { totalAssets: 20000, totalLiabilities: 0, totalEquity: 20000, outOfBalance: 0 },
    balanced: true,
  })
})

test.each<[string, () => unknown]>([
  [
    'An income statement needs a period: from and to',
    () => classIncomeStatement(db, { classId: texas, from: '2026-05-01' }),
  ],
  ['No class 99', () => classIncomeStatement(db, { classId: 99, ...may })],
  ['A class report needs a period: from and to', () => profitByClass(db, {})],
  ['A balance sheet needs an as-of date', () => balanceSheetByClass(db, {})],
  ['Coverage needs a period: from and to', () => classCoverage(db, { to: '2026-05-31' })],
])('refused: %s', (sentence, report) => expect(report).toThrow(sentence))
