import { expect, test } from 'vitest'
import type { AccountType } from '../../src/core/ledger/accounts'
import { createAccount } from '../../src/core/ledger/accounts'
import { cashFlow, classify } from '../../src/core/ledger/cashflow'
import { newBooks } from '../books'
import { post } from './posting'

const march = { from: '2026-03-01', to: '2026-03-31' }

test.each<[AccountType, string, string, string]>([
  ['asset', '1099', 'Bank', 'cash'],
  ['asset', '1050', 'Accumulated Depreciation', 'cash'],
  ['asset', '1100-A', 'Float', 'operating'],
  ['asset', '1000-01', 'Bank', 'investing'],
  ['asset', '1510', 'ACCUM. DEP of vans', 'depreciation'],
  ['asset', '1520', 'Accumulated Dep.', 'investing'],
  ['asset', 'TILL', 'Till', 'operating'],
  ['liability', '2699', 'Card', 'operating'],
  ['liability', '2700', 'Loan', 'financing'],
  ['equity', '1000', 'Capital', 'financing'],
  ['expense', '1000', 'Rent', 'income'],
])('%s %s %s is %s', (type, code, name, section) => expect(classify({ type, code, name })).toBe(section))

test('income becomes the change in the bank, step by step', () => {
  const db = newBooks()
  createAccount(db, { code: '750', name: 'Deposit Paid', type: 'asset' })
  post(db, '2026-02-28', ['1000', '3000'], 100000)
  post(db, '2026-03-01', ['1000', '4000'], 50000)
  post(db, '2026-03-02', ['1200', '4000'], 30000)
  post(db, '2026-03-03', ['6600', '2000'], 8000)
  post(db, '2026-03-04', ['6850', '1510'], 12000)
  post(db, '2026-03-05', ['1500', '1010'], 40000)
  post(db, '2026-03-31', ['2700', '1000'], 25000)
  post(db, '2026-03-31', ['750', '1000'], 100)
  post(db, '2026-03-31', ['4000', '3900'], 80000, { source: 'year_end' })
  post(db, '2026-04-01', ['1000', '4000'], 7)

  const report = cashFlow(db, march)
  expect(report).toMatchObject({
    netIncome: 60000,
    depreciation: 12000,
    operatingRows: [
      { code: '1200', cash: -30000, label: 'Rise in Accounts Receivable' },
      { code: '2000', cash: 8000, label: 'Rise in Accounts Payable' },
      { code: '750', cash: -100, label: 'Rise in Deposit Paid' },
    ],
    workingCapital: -22100,
    operating: 49900,
    investingRows: [{ code: '1500', cash: -40000 }],
    investing: -40000,
    financingRows: [{ code: '2700', cash: -25000 }],
    financing: -25000,
    netChange: -15100,
    cash: {
      accounts: [
        { code: '1000', movement: 24900 },
        { code: '1010', movement: -40000 },
      ],
      opening: 100000,
      closing: 84900,
      actual: -15100,
    },
    reconciles: true,
    difference: 0,
  })
  expect(report.unsure.map(({ code }) => code)).toEqual(['750'])
})

test.each([
  [{ from: '2026-03-01' }, 'A cash flow statement needs a from and a to date, as YYYY-MM-DD'],
  [{ from: '2026-3-1', to: '2026-03-31' }, 'A cash flow statement needs a from and a to date, as YYYY-MM-DD'],
  [{ from: '2026-03-31', to: '2026-03-01' }, 'That period ends before it starts'],
])('%o is refused', (period, sentence) => expect(() => cashFlow(newBooks(), period)).toThrow(sentence))
