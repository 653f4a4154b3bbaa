/**
 * Two companies come over with the same balances, one with account numbers of its own and one without any, and trade
 * for a quarter. Their reports have to say what simple sums by hand say.
 */
import { beforeEach, expect, test } from 'vitest'
import { disposeAsset } from '../../src/core/assets/disposing'
import { createAsset } from '../../src/core/assets/recording'
import { incomeStatementCash } from '../../src/core/cash-basis/income'
import { listAccounts } from '../../src/core/ledger/accounts'
import type { Books } from '../../src/core/ledger/books'
import { postEntry } from '../../src/core/ledger/journal'
import { cashFlow } from '../../src/core/ledger/reporting/cashflow'
import { incomeStatement, trialBalance } from '../../src/core/ledger/reporting/reports'
import { applyPlan } from '../../src/core/migration/cutover'
import { buildPlan } from '../../src/core/migration/cutover-plan'
import { applyIif } from '../../src/core/migration/iif/iif-import'
import { planIif } from '../../src/core/migration/iif/iif-plan'
import { readIifTransactions } from '../../src/core/migration/iif/iif-transactions'
import { apAging } from '../../src/core/purchasing/ageing'
import { createBill } from '../../src/core/purchasing/bill-writing'
import { payBill } from '../../src/core/purchasing/payments'
import { arAging } from '../../src/core/sales/ageing'
import { createDeposit } from '../../src/core/sales/depositing'
import { createInvoice } from '../../src/core/sales/invoice-writing'
import { recordPayment } from '../../src/core/sales/payments'
import { salesTaxReport } from '../../src/core/sales/tax/sales-tax'
import { salesTaxReportCash } from '../../src/core/sales/tax/sales-tax-cash'
import { depositCheck } from '../../src/core/sales/undeposited'
import { atOnce, newBooks } from '../books'

/** The accounts with their types, their balances on 31 March, and the numbers of the one chart. */
const ACCOUNTS: [name: string, type: string, balance: number, number: string][] = [
  ['Harbour Checking', 'Bank', 12_000, '10100'],
  ['Accounts Receivable', 'Accounts Receivable', 749.5, '1100'],
  ['Undeposited Funds', 'Other Current Asset', 250, '1200'],
  ['Vans', 'Fixed Asset', 8000, '1350'],
  ['Accumulated Depreciation', 'Fixed Asset', -1000, '1360'],
  ['Accounts Payable', 'Accounts Payable', -300, '20000'],
  ['Sales Tax Payable', 'Other Current Liability', -60, '2000'],
  ['Harbour note', 'Long Term Liability', -3000, '2050'],
  ['Capital', 'Equity', -10_139.5, '3900'],
  ['Retained Earnings', 'Equity', -1500, '32000'],
  ['Interest Income', 'Income', 0, '4000'],
  ['Bakery Sales', 'Income', -6000, '4900'],
  ['Rent', 'Expense', 900, '6450'],
  ['Wear', 'Expense', 100, '62400'],
]
const INVOICES = [
  ['12/15/2025', '901', 'Ann', 108.25],
  ['03/14/2026', '902', 'Ann', 541.25],
  ['03/16/2026', '903', 'Church', 100],
  ['04/02/2026', '905', 'Ann', 1082.5],
]
const BILLS = [
  ['12/20/2025', 'M-0', 'Mill', 100],
  ['03/05/2026', 'M-1', 'Mill', 200],
]
const QUARTER = { from: '2026-04-01', to: '2026-06-30' }

let db: Books
beforeEach(() => {
  db = newBooks()
})

const codeOf = (name: string): string => listAccounts(db).find((account) => account.name === name)?.code ?? ''

function moveIn(isNumbered: boolean): void {
  const labelled = ACCOUNTS.map(([name, type, balance, number]) => ({
    label: isNumbered ? `${number} · ${name}` : name,
    type,
    balance,
  }))
  const csv = (rows: readonly (readonly unknown[])[]) => rows.map((row) => row.join(',')).join('\n')
  const texts = {
    accounts: csv([['Account', 'Type'], ...labelled.map(({ label, type }) => [label, type])]),
    trialBalance: csv([['Account', 'Balance'], ...labelled.map(({ label, balance }) => [label, balance])]),
    openInvoices: csv([['Date', 'Num', 'Name', 'Open Balance'], ...INVOICES]),
    openBills: csv([['Date', 'Num', 'Name', 'Open Balance'], ...BILLS]),
  }
  const sources = Object.fromEntries(Object.entries(texts).map(([role, text]) => [role, { name: role, text }]))
  const plan = buildPlan(sources, { cutover: '2026-03-31', taxRateBp: 825, untaxedLines: [4] })
  expect([plan.blockers, plan.totals.unexplained]).toEqual([[], 0])
  applyPlan(db, plan)
}

/** Posts an entry by hand. */
const move = (date: string, to: string, from: string, amount: number) =>
  postEntry(db, {
    date,
    memo: `${to}, ${from}`,
    lines: [
      { code: codeOf(to), debit: amount * 100 },
      { code: codeOf(from), credit: amount * 100 },
    ],
  })

function trade(): void {
  const bank = codeOf('Harbour Checking')
  const holding = codeOf('Undeposited Funds')
  recordPayment(db, { invoiceId: 2, date: '2026-04-10', amount: 54_125, depositAccountCode: bank })
  const paymentId = recordPayment(db, { invoiceId: 1, date: '2026-04-12', amount: 10_825, depositAccountCode: holding })
  const others = [{ accountCode: holding, amount: 25_000 }]
  createDeposit(db, { date: '2026-04-15', bankCode: bank, paymentIds: [paymentId], others })
  const lines = [{ description: 'Cakes', unitPrice: 100_000, revenueAccountCode: codeOf('Bakery Sales') }]
  const invoiceId = createInvoice(db, { customerId: 1, issueDate: '2026-04-20', taxRateBp: 825, lines, issue: true })
  recordPayment(db, { invoiceId, date: '2026-05-05', amount: 54_125, depositAccountCode: bank })
  payBill(db, { billId: 1, date: '2026-05-07', amount: 10_000, payAccountCode: bank })
  payBill(db, { billId: 2, date: '2026-05-07', amount: 20_000, payAccountCode: bank })
  const rent = [{ accountCode: codeOf('Rent'), amount: 40_000 }]
  const billId = createBill(db, { vendorId: 1, billDate: '2026-05-10', lines: rent, enter: true })
  payBill(db, { billId, date: '2026-06-10', amount: 15_000, payAccountCode: bank })
  move('2026-05-15', 'Sales Tax Payable', 'Harbour Checking', 60)
  move('2026-05-20', 'Vans', 'Harbour Checking', 5000)
  move('2026-06-01', 'Harbour note', 'Harbour Checking', 300)
  move('2026-06-30', 'Wear', 'Accumulated Depreciation', 100)
  const assetId = createAsset(db, { name: 'Van 2', acquiredDate: '2026-05-20', cost: 500_000, lifeMonths: 60 })
  disposeAsset(db, { assetId, date: '2026-05-27', proceeds: 450_000 })
  const till = [
    '!TRNS\tTRNSTYPE\tDATE\tACCNT\tAMOUNT',
    '!SPL\tTRNSTYPE\tDATE\tACCNT\tAMOUNT',
    'TRNS\tCASH SALE\t06/25/2026\t10100 · Harbour Checking\t108.25',
    'SPL\tCASH SALE\t06/25/2026\t4900 · Bakery Sales\t-100.00',
    'SPL\tCASH SALE\t06/25/2026\t2000 · Sales Tax Payable\t-8.25',
    'ENDTRNS',
  ]
  expect(atOnce(db, applyIif(db, planIif(db, readIifTransactions(till.join('\n'))))).imported).toBe(1)
}

test.each([true, false])(
  'a quarter after moving in, every report says what sums by hand say (numbers: %s)',
  (numbers) => {
    moveIn(numbers)
    trade()
    const { rows } = trialBalance(db, { to: QUARTER.to })
    expect(Object.fromEntries(rows.map(({ name, debit, credit }) => [name, (debit - credit) / 100]))).toEqual({
      'Harbour Checking': 12_239,
      // The church owes 100.00, and Ann a whole and a half invoice.
      'Accounts Receivable': 100 + 1082.5 + 541.25,
      Vans: 8000,
      'Accumulated Depreciation': -1100,
      'Accounts Payable': -250,
      'Sales Tax Payable': -(82.5 + 82.5 + 8.25),
      'Harbour note': -2700,
      Capital: -10_139.5,
      'Retained Earnings': -1500,
      'Bakery Sales': -(6000 + 1000 + 1000 + 100),
      'Other Income': 500,
      Rent: 1300,
      Wear: 200,
    })
    expect(arAging(db, { asOf: QUARTER.to }).total).toBe(172_375)
    expect(apAging(db, { asOf: QUARTER.to }).total).toBe(25_000)
    expect(depositCheck(db, { asOf: QUARTER.to })).toMatchObject({ ledger: 0, agrees: true })

    expect(salesTaxReport(db, QUARTER)).toMatchObject({
      totals: { taxable: 200_000, tax: 16_500 },
      ...{ remitted: 6000, withoutInvoice: 10_000, taxWithoutInvoice: 825 },
    })
    expect(salesTaxReportCash(db, QUARTER).totals).toMatchObject({ taxable: 110_000, exempt: 0, tax: 9075 })

    const byInvoices = { totalRevenue: 100_000 + 100_000 + 10_000 - 50_000, totalExpenses: 40_000 + 10_000 }
    expect(incomeStatement(db, QUARTER)).toMatchObject(byInvoices)
    const received = 50_000 + 10_000 + 50_000 + 10_000 - 50_000
    const paid = 10_000 + 20_000 + 15_000 + 10_000
    expect(incomeStatementCash(db, QUARTER)).toMatchObject({ totalRevenue: received, totalExpenses: paid })

    // Before the move, 600.00 of the year's sales were not received, and 200.00 of its bills not paid.
    expect(incomeStatementCash(db, { from: '2026-01-01', to: '2026-03-31' })).toMatchObject({
      accrual: { totalRevenue: 600_000, totalExpenses: 100_000 },
      totalRevenue: 540_000,
      totalExpenses: 80_000,
    })

    expect(cashFlow(db, QUARTER)).toMatchObject({
      ...{ netIncome: 110_000, depreciation: 10_000, operating: 103_900 },
      investingRows: [{ name: 'Vans', cash: -50_000 }],
      financingRows: [{ name: 'Harbour note', cash: -30_000 }],
      cash: { opening: 1_200_000, actual: 23_900 },
      ...{ reconciles: true, unsure: [] },
    })
  },
)
