import { beforeEach, expect, test } from 'vitest'
import { incomeStatementCash } from '../../src/core/cash-basis/income'
import { addDays } from '../../src/core/dates'
import { archiveAccount } from '../../src/core/ledger/account-archiving'
import { accountByCode } from '../../src/core/ledger/accounts'
import { type Books, rows, transact } from '../../src/core/ledger/books'
import { reverseEntry } from '../../src/core/ledger/journal'
import { accountLedger } from '../../src/core/ledger/reporting/account-ledger'
import { cashHistory } from '../../src/core/ledger/reporting/cash-history'
import { cashFlow } from '../../src/core/ledger/reporting/cashflow'
import { balanceSheet, incomeStatement, trialBalance } from '../../src/core/ledger/reporting/reports'
import { accountTotals, accountTotalsBeforeClosing, balanceBefore } from '../../src/core/ledger/totals'
import { newBooks } from '../books'
import { post } from './posting'

let db: Books
beforeEach(() => {
  db = newBooks()
})
const idOf = (code: string): number => accountByCode(db, code)?.id ?? 0

test('over any stretch of dates, the totals are those of its lines', () => {
  const codes = ['1000', '1200', '2000', '3900', '4000', '6600']
  let state = 7
  const below = (limit: number) => {
    state = (state * 48271) % 2147483647
    return state % limit
  }
  for (let count = 0; count < 300; count++) {
    const accounts: [string, string] = [codes[below(6)] ?? '', codes[below(6)] ?? '']
    const source = below(20) === 0 ? 'year_end' : undefined
    const id = post(db, addDays('2025-01-01', below(100)) ?? '', accounts, 1 + below(1000), { source })
    if (source && below(2)) reverseEntry(db, id, { date: '2025-03-01' })
  }
  const lines = rows<{ account_id: number; entry_date: string; cents: number; closing: number }>(
    db,
    `SELECT l.account_id, e.entry_date, l.debit_cents - l.credit_cents AS cents,
       e.source = 'year_end' OR e.reverses_id IS NOT NULL AS closing
     FROM journal_lines l JOIN journal_entries e ON e.id = l.entry_id`,
  )
  const sumOf = (account: number, from: string, to: string, counts = (_: { closing: number }) => true) =>
    lines
      .filter((line) => line.account_id === account && line.entry_date >= from && line.entry_date <= to && counts(line))
      .reduce((sum, { cents }) => sum + cents, 0)

  for (const [from, to] of [
    ['', '~'],
    ['', '2025-01-05'],
    ['', '2025-03-20'],
    ['2025-01-10', '~'],
    ['2025-01-10', '2025-03-31'],
    ['2025-02-10', '2025-02-20'],
    ['2025-03-01', '2025-02-01'],
  ] as const) {
    for (const { id, balance } of accountTotals(db, { from, to })) expect(balance).toBe(sumOf(id, from, to))
    for (const { id, balance } of accountTotalsBeforeClosing(db, { from, to })) {
      expect(balance).toBe(sumOf(id, from, to, ({ closing }) => !closing))
    }
    expect(balanceBefore(db, [1, 3], to)).toBe(
      sumOf(1, '', addDays(to, -1) ?? '~') + sumOf(3, '', addDays(to, -1) ?? '~'),
    )
  }
  const dates = ['2025-01-01', '2025-01-20', '2025-03-20']
  expect(cashHistory(db, { dates })).toEqual({
    trialBalance: trialBalance(db),
    cash: dates.map((date) => sumOf(idOf('1000'), '', date)),
  })
})

test('the statements show each account on its own side, and one that went against it below zero', () => {
  post(db, '2025-12-31', ['1000', '4000'], 100000)
  post(db, '2026-05-10', ['1000', '4000'], 50000)
  post(db, '2026-05-31', ['1000', '6300'], 2500)
  post(db, '2026-06-01', ['1000', '4000'], 7)
  reverseEntry(db, post(db, '2026-05-02', ['6600', '2000'], 900), { date: '2026-05-03' })

  expect(incomeStatement(db, { from: '2026-05-01', to: '2026-05-31' })).toEqual({
    from: '2026-05-01',
    to: '2026-05-31',
    revenue: [{ code: '4000', name: 'Sales', amount: 50000 }],
    expenses: [{ code: '6300', name: 'Insurance', amount: -2500 }],
    totalRevenue: 50000,
    totalExpenses: -2500,
    netIncome: 52500,
  })
  expect(balanceSheet(db, { asOf: '2026-05-31' })).toMatchObject({
    assets: [{ code: '1000', amount: 152500 }],
    liabilities: [],
    netIncome: 152500,
    totalEquity: 152500,
    balanced: true,
  })
  archiveAccount(db, idOf('6300'))
  expect(trialBalance(db, { to: '2026-05-31' })).toMatchObject({
    rows: [
      { code: '1000', debit: 152500, credit: 0 },
      { code: '4000', debit: 0, credit: 150000 },
      { code: '6300', debit: 0, credit: 2500 },
    ],
    totalDebit: 152500,
    totalCredit: 152500,
    balanced: true,
  })
})

test('a closed year still tells what it earned, while its accounts start anew', () => {
  const year = { from: '2025-01-01', to: '2025-12-31' }
  post(db, '2025-06-01', ['1000', '4000'], 100000)
  const close = () => post(db, '2025-12-31', ['4000', '3900'], 100000, { source: 'year_end' })
  const first = close()
  expect(incomeStatement(db, year).netIncome).toBe(100000)
  expect(incomeStatementCash(db, year).netIncome).toBe(100000)
  expect(balanceSheet(db, { asOf: '2025-12-31' })).toMatchObject({ netIncome: 0, totalEquity: 100000, balanced: true })
  expect(trialBalance(db).rows.map(({ code }) => code)).toEqual(['1000', '3900'])

  const reopened = reverseEntry(db, first, { date: '2025-12-31' })
  expect(incomeStatement(db, year).netIncome).toBe(100000)
  reverseEntry(db, reopened, { date: '2025-12-31' })
  expect(incomeStatement(db, year).netIncome).toBe(100000)

  // So do the lines behind its figures.
  post(db, '2026-01-02', ['1000', '4000'], 500)
  const sales = (period: { from: string; to?: string }) =>
    accountLedger(db, idOf('4000'), { ...period, ofIncome: true })
  expect(sales(year)).toMatchObject({ lines: [{ balance: -100000 }], closingNatural: 100000 })
  expect(sales({ from: '2025-07-01' })).toMatchObject({ lines: [{ balance: -500 }], closingNatural: 500 })
})

test('amounts beyond all measure break no report, and leave other accounts exact', () => {
  transact(db, () => {
    for (let n = 0; n < 1100; n++) post(db, '2026-03-31', ['1000', '4000'], Number.MAX_SAFE_INTEGER)
  })
  post(db, '2026-03-31', ['6600', '2000'], 90_001)
  const period = { from: '2026-03-01', to: '2026-03-31' }
  const { rows: found, balanced } = trialBalance(db)
  expect([found.find(({ code }) => code === '6600')?.debit, balanced]).toEqual([90_001, true])
  expect(incomeStatement(db, period).totalRevenue).toBeGreaterThan(9e18)
  expect(balanceSheet(db, { asOf: period.to }).balanced).toBe(true)
  expect(cashFlow(db, period).reconciles).toBe(true)
  expect(accountLedger(db, idOf('1000')).lines).toHaveLength(1100)
})

test('an account ledger runs on from the balance before it', () => {
  post(db, '2026-03-31', ['1000', '2000'], 500)
  const late = post(db, '2026-04-20', ['2000', '1000'], 200)
  const early = post(db, '2026-04-02', ['1000', '2000'], 50, { memo: 'Paper' })
  const april = accountLedger(db, idOf('2000'), { from: '2026-04-01', to: '2026-04-30' })
  expect(april).toMatchObject({ account: { code: '2000' }, opening: -500, closing: -350, closingNatural: 350 })
  expect(april.lines).toEqual([
    {
      entry_id: early,
      entry_date: '2026-04-02',
      entry_memo: 'Paper',
      debit_cents: 0,
      credit_cents: 50,
      line_memo: '',
      balance: -550,
    },
    expect.objectContaining({ entry_id: late, debit_cents: 200, balance: -350 }),
  ])
  expect(accountLedger(db, idOf('2000')).opening).toBe(0)
  expect(accountLedger(db, idOf('2000'), { to: '2026-04-20', limit: 1, offset: 1 })).toMatchObject({
    lines: [{ balance: -550 }],
    closing: -350,
  })
  expect(accountLedger(db, idOf('2000'), { from: '2026-05-01' })).toMatchObject({
    opening: -350,
    lines: [],
    closing: -350,
  })
})

test('on a cash basis, income counts when it is received and costs when they are paid', () => {
  post(db, '2026-04-30', ['1200', '4000'], 5000)
  post(db, '2026-05-01', ['1200', '4000'], 40000)
  post(db, '2026-05-02', ['1000', '1200'], 10000)
  post(db, '2026-05-03', ['6600', '2000'], 12000)
  const may = { from: '2026-05-01', to: '2026-05-31' }
  expect(incomeStatementCash(db, may)).toMatchObject({
    basis: 'cash',
    accrual: { totalRevenue: 40000, totalExpenses: 12000, netIncome: 28000 },
    adjustments: {
      receivables: { opening: 5000, closing: 35000, change: 30000, missing: false, code: '1200' },
      payables: { opening: 0, closing: 12000, change: 12000, missing: false },
    },
    revenue: [{ code: '4000', amount: 40000 }],
    totalRevenue: 10000,
    totalExpenses: 0,
    netIncome: 10000,
  })
  expect(incomeStatementCash(db, { ...may, apCode: '2999' })).toMatchObject({
    adjustments: { payables: { opening: 0, closing: 0, change: 0, missing: true, code: '2999' } },
    totalExpenses: 12000,
  })
})

test.each<[string, () => unknown]>([
  ['An income statement needs a period: from and to', () => incomeStatement(db, { from: '2026-01-01' })],
  [
    'A cash basis income statement needs a period: from and to',
    () => incomeStatementCash(db, { from: '', to: '2026-01-01' }),
  ],
  ['A balance sheet needs an as-of date', () => balanceSheet(db, { asOf: null })],
  ['No account 999', () => accountLedger(db, 999)],
  ['Name the earliest date first', () => cashHistory(db, { dates: ['2026-02-01', '2026-01-31'] })],
  ['Say for which dates, 1000 at most', () => cashHistory(db, { dates: Array(1001).fill('2026-02-01') })],
])('refused: %s', (sentence, report) => expect(report).toThrow(sentence))
