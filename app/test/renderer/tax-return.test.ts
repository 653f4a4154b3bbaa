import { beforeEach, expect, test } from 'vitest'
import { createCustomer } from '../../src/core/customers/customers'
import type { Books } from '../../src/core/ledger/books'
import { postEntry } from '../../src/core/ledger/journal'
import { OPENING_MEMO } from '../../src/core/ledger/opening-balances'
import { createInvoice } from '../../src/core/sales/invoice-writing'
import { salesTaxReport } from '../../src/core/sales/tax/sales-tax'
import { accrualReturn } from '../../src/renderer/sales/tax-accrual'
import { newBooks, work } from '../books'

let db: Books

beforeEach(() => {
  db = newBooks()
})

function post(date: string, memo: string, [debit, credit]: [string, string], cents: number): void {
  const lines = [
    { code: debit, debit: cents },
    { code: credit, credit: cents },
  ]
  postEntry(db, { date, memo, lines }, { source: 'import' })
}

const told = () => accrualReturn(salesTaxReport(db, { from: '2026-04-01', to: '2026-06-30' })).text.replace(/\s+/g, ' ')

test('what was owed when the company came over is named until it is paid', () => {
  post('2026-03-31', OPENING_MEMO, ['3000', '2200'], 82_500)
  expect(told()).toContain('but for the 825.00 that you owed when you came over to these books')
  post('2026-04-20', 'State tax office', ['2200', '1000'], 82_500)
  expect(told()).toContain('The return agrees with the books.</b> 0.00 of tax charged')
})

test('the amount to pay is that of the period, whatever else the account has', () => {
  createCustomer(db, { name: 'Ann' })
  const sell = (issueDate: string, unitPrice: number) =>
    createInvoice(db, { customerId: 1, issueDate, taxRateBp: 1000, lines: [work(unitPrice)], issue: true })
  sell('2026-04-10', 100_000)
  expect(told()).toContain('Pay the state 100.00 for this period.</b> <b>Once you have paid')
  sell('2026-03-10', 50_000)
  post('2026-04-20', 'State tax office', ['2200', '1000'], 2000)
  expect(told()).toContain(
    'Pay the state 100.00 for this period.</b> The 130.00 in 2200 Sales Tax Payable counts all periods and payments so far. If some of the 20.00 paid over was for this one, take that off.',
  )
})
