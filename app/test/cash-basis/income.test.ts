import { beforeEach, expect, test } from 'vitest'
import { incomeStatementCash } from '../../src/core/cash-basis/income'
import { createCustomer } from '../../src/core/customers/customers'
import type { Books } from '../../src/core/ledger/books'
import { correctEntry, reverseEntry } from '../../src/core/ledger/journal'
import { enterBill, voidBill } from '../../src/core/purchasing/bill-entering'
import { createBill } from '../../src/core/purchasing/bill-writing'
import { getBill } from '../../src/core/purchasing/bills'
import { payBill } from '../../src/core/purchasing/payments'
import { createVendor } from '../../src/core/purchasing/vendors'
import { applyCredit } from '../../src/core/sales/credits/credit-using'
import { createCreditMemo } from '../../src/core/sales/credits/credit-writing'
import { createInvoice } from '../../src/core/sales/invoice-writing'
import { recordPayment } from '../../src/core/sales/payments'
import { newBooks, work } from '../books'

let db: Books
beforeEach(() => {
  db = newBooks()
  createCustomer(db, { name: 'Ann' })
  createVendor(db, { name: 'Mill' })
})

const quarter = (number: 1 | 2 | 3) =>
  incomeStatementCash(db, { from: `2026-0${number * 3 - 2}-01`, to: `2026-0${number * 3}-30` })
/** Revenue and expenses of the first three quarters. */
const quarters = () => ([1, 2, 3] as const).map(quarter).map((report) => [report.totalRevenue, report.totalExpenses])

const invoice = () =>
  createInvoice(db, { customerId: 1, issueDate: '2026-02-01', taxRateBp: 825, lines: [work(100_000)], issue: true })
const pay = (invoiceId: number, amount: number, date: string) => recordPayment(db, { invoiceId, amount, date })

function bill(accountCode: string, apCode = '2000'): number {
  const id = createBill(db, { vendorId: 1, billDate: '2026-02-01', lines: [{ accountCode, amount: 2_845_000 }] })
  enterBill(db, id, { apCode })
  return id
}

test.each([
  ['1500', '2000'],
  ['1300', '2000'],
  ['2700', '2000'],
  ['1500', '2100'],
])('a bill on account %s that is owed on %s is no expense, before and after it is paid', (code, apCode) => {
  const billId = bill(code, apCode)
  expect(quarter(1).totalExpenses).toBe(0)
  payBill(db, { billId, amount: 1_000_000, date: '2026-05-01' })
  payBill(db, { billId, amount: 1_845_000, date: '2026-08-01' })
  expect(quarters()).toEqual([
    [0, 0],
    [0, 0],
    [0, 0],
  ])
})

test('an invoice with tax is revenue when and as far as it is paid', () => {
  const id = invoice()
  expect(quarter(1)).toMatchObject({
    accrual: { totalRevenue: 100_000 },
    adjustments: { receivables: { opening: 0, closing: 100_000, change: 100_000 } },
    totalRevenue: 0,
  })
  pay(id, 54_125, '2026-05-01')
  pay(id, 54_125, '2026-08-01')
  expect(quarters()).toEqual([
    [0, 0],
    [50_000, 0],
    [50_000, 0],
  ])
})

test('what is written off unpaid is neither revenue nor an expense, then and later', () => {
  const id = invoice()
  pay(id, 54_125, '2026-05-01')
  const lines = [{ description: 'Gone', unitPrice: 54_125 }]
  const creditId = createCreditMemo(db, {
    customerId: 1,
    memoDate: '2026-05-02',
    kind: 'writeoff',
    reason: 'Gone',
    lines,
    issue: true,
  })
  const whole = [
    [0, 0],
    [50_000, 0],
    [0, 0],
  ]
  expect(quarters()).toEqual(whole)
  applyCredit(db, { creditId, invoiceId: id, amount: 54_125, date: '2026-08-01' })
  expect(quarters()).toEqual(whole)
  expect(quarter(2).adjustments).toMatchObject({ receivables: { closing: 50_000 }, payables: { closing: 54_125 } })
})

test('credit that waits to be used takes back no tax, and a bill voided later was open until then', () => {
  createCreditMemo(db, {
    customerId: 1,
    memoDate: '2026-02-01',
    reason: 'Late',
    taxRateBp: 825,
    lines: [work(1000)],
    issue: true,
  })
  const id = bill('6600')
  expect(quarters()[0]).toEqual([0, 0])
  voidBill(db, id, { date: '2026-05-01' })
  expect(quarters()).toEqual([
    [0, 0],
    [0, 0],
    [0, 0],
  ])
})

test('what is paid before the date of its bill or invoice is an expense or revenue only as far as the document says', () => {
  const billId = bill('1500')
  payBill(db, { billId, amount: 2_845_000, date: '2026-01-31' })
  pay(invoice(), 54_125, '2026-01-31')
  const january = incomeStatementCash(db, { from: '2026-01-01', to: '2026-01-31' })
  expect([january.totalRevenue, january.totalExpenses]).toEqual([50_000, 0])
  expect(quarter(1)).toMatchObject({ totalRevenue: 50_000, totalExpenses: 0 })
})

test('credit without tax lowers the revenue of a taxed invoice as the rest of it is paid, and not before', () => {
  const invoiceId = invoice()
  const creditId = createCreditMemo(db, {
    customerId: 1,
    memoDate: '2026-02-01',
    reason: 'Late',
    lines: [work(20_000, { taxable: false })],
    issue: true,
  })
  applyCredit(db, { creditId, invoiceId, amount: 20_000, date: '2026-02-01' })
  expect(quarters()[0]).toEqual([0, 0])
  pay(invoiceId, 44_125, '2026-05-01')
  pay(invoiceId, 44_125, '2026-08-01')
  expect(quarters()).toEqual([
    [0, 0],
    [40_000, 0],
    [40_000, 0],
  ])
})

test('a bill on the wrong account is what its correction says from then on, and no expense while it is unpaid', () => {
  const billId = bill('6700')
  const asItIs = [
    { code: '1500', debit: 2_845_000 },
    { code: '2000', credit: 2_845_000 },
  ]
  const entryId = getBill(db, billId)?.entry_id ?? 0
  correctEntry(db, entryId, { date: '2026-05-01', lines: asItIs })
  payBill(db, { billId, amount: 2_845_000, date: '2026-08-01' })
  // Another program may reverse the entry of a bill, and leave the bill as it is.
  reverseEntry(db, getBill(db, bill('1500'))?.entry_id ?? 0, { date: '2026-02-02' })
  expect(quarters()).toEqual([
    [0, 0],
    [0, 0],
    [0, 0],
  ])
})
