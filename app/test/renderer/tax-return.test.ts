import { expect, test } from 'vitest'
import { postEntry } from '../../src/core/ledger/journal'
import { OPENING_MEMO } from '../../src/core/ledger/opening-balances'
import { salesTaxReport } from '../../src/core/sales/tax/sales-tax'
import { accrualReturn } from '../../src/renderer/sales/tax-accrual'
import { newBooks } from '../books'

test('what was owed when the company came over is named until it is paid', () => {
  const db = newBooks()
  const post = (date: string, memo: string, [debit, credit]: [string, string], cents: number) => {
    const lines = [
      { code: debit, debit: cents },
      { code: credit, credit: cents },
    ]
    postEntry(db, { date, memo, lines }, { source: 'import' })
  }
  const told = () =>
    accrualReturn(salesTaxReport(db, { from: '2026-04-01', to: '2026-06-30' })).text.replace(/\s+/g, ' ')
  post('2026-03-31', OPENING_MEMO, ['3000', '2200'], 82_500)
  expect(told()).toContain('but for the 825.00 that you owed when you came over to these books')
  post('2026-04-20', 'State tax office', ['2200', '1000'], 82_500)
  expect(told()).toContain('The return agrees with the books.</b> 0.00 of tax charged')
})
