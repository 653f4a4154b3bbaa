import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import Database from 'better-sqlite3'
import { beforeEach, expect, test } from 'vitest'
import type { Engine } from '../../src/api/engine'
import { sales } from '../../src/api/sales'
import { createCustomer } from '../../src/core/customers/customers'
import { existingAccount } from '../../src/core/ledger/accounts'
import { type Books, change, row, transact, value } from '../../src/core/ledger/books'
import { correctEntry, getEntry } from '../../src/core/ledger/journal'
import { arAging } from '../../src/core/sales/ageing'
import { createDeposit, voidDeposit } from '../../src/core/sales/depositing'
import { issueInvoice, voidInvoice } from '../../src/core/sales/invoice-issuing'
import { createInvoice } from '../../src/core/sales/invoice-writing'
import { getInvoice, type PaymentRow } from '../../src/core/sales/invoices'
import { type PaymentInput, recordPayment, voidPayment } from '../../src/core/sales/payments'
import { listUndeposited } from '../../src/core/sales/undeposited'
import { newBooks, work } from '../books'
import { ledgerOf } from '../plain-sums'

let db: Books
let invoiceId: number

beforeEach(() => {
  db = newBooks()
  createCustomer(db, { name: 'Ann' })
  invoiceId = invoice()
})

function invoice({ issueDate = '2024-01-31', dueDate = '2024-03-01', issue = true } = {}): number {
  const id = createInvoice(db, { customerId: 1, issueDate, dueDate, lines: [work(10_000)] })
  if (issue) issueInvoice(db, id)
  return id
}

const pay = (more: Partial<PaymentInput> = {}) =>
  recordPayment(db, { invoiceId, date: '2024-02-01', amount: 10_000, ...more })

const balanceOf = (code: string) =>
  value(
    db,
    `SELECT IFNULL(SUM(debit_cents - credit_cents), 0) FROM journal_lines l JOIN accounts a ON a.id = l.account_id
     WHERE a.code = ?`,
    code,
  )

test('a payment moves the money out of receivables and settles the invoice', () => {
  const id = pay({ method: 'check', reference: '88', depositAccountCode: '1010' })
  const payment = row<PaymentRow>(db, 'SELECT * FROM payments WHERE id = ?', id)
  expect(payment).toMatchObject({ paid_date: '2024-02-01', amount_cents: 10_000, method: 'check', reference: '88' })
  const entry = getEntry(db, payment?.entry_id ?? 0)
  expect(entry).toMatchObject({ memo: 'Payment on invoice 1001, Ann', source: 'payment' })
  expect(
    entry?.lines.map(({ code, debit_cents, credit_cents, memo }) => [code, debit_cents, credit_cents, memo]),
  ).toEqual([
    ['1010', 10_000, 0, ''],
    ['1200', 0, 10_000, '1001'],
  ])
  expect(getInvoice(db, invoiceId)?.derivedStatus).toBe('paid')
  expect(() => pay({ amount: 1 })).toThrow('Payment of 0.01 is more than the 0.00 outstanding on invoice 1001.')
})

test('no payload decides which account holds what customers owe', () => {
  const engine = { requireCompany: () => ({ db, dir: '' }) } as Engine
  const payload = { invoiceId, date: '2024-02-01', amount: 10_000, arCode: '1500' }
  sales['invoices:payment'](engine, payload)
  expect(getEntry(db, getInvoice(db, invoiceId)?.payments[0]?.entry_id ?? 0)?.lines[1]?.code).toBe('1200')
})

test.each<[string, Partial<PaymentInput>]>([
  ['No invoice 99', { invoiceId: 99 }],
  ['Payment must be a positive whole number of cents', { amount: 0 }],
  ['Payment must be a positive whole number of cents', { amount: 10.5 }],
  ['Payment date must be YYYY-MM-DD', { date: '1 Feb' }],
  ['Payment of 100.01 is more than the 100.00 outstanding on invoice 1001.', { amount: 10_001 }],
  ['No account numbered 1', { depositAccountCode: '1' }],
  ['Money has to land in an asset account, but 2100 is liability', { depositAccountCode: '2100' }],
  // The invoice would be paid, but customers would still owe the same amount.
  ['Money cannot land in 1200: that account holds what customers still owe', { depositAccountCode: '1200' }],
])('a payment is refused with "%s"', (sentence, input) => {
  expect(() => pay(input)).toThrow(sentence)
  expect(value(db, "SELECT COUNT(*) FROM journal_entries WHERE source = 'payment'")).toBe(0)
})

test('a payment that was a mistake is taken back, and the invoice is owed as before', () => {
  const id = pay({ depositAccountCode: '1100' })
  const deposit = createDeposit(db, { date: '2024-02-02', paymentIds: [id] })
  expect(() => voidPayment(db, id)).toThrow(
    'That payment went to the bank with the deposit of 2024-02-02. Void that deposit first.',
  )
  voidDeposit(db, deposit, { reason: 'Another bank' })
  expect(() => voidPayment(db, id, { date: '2024-01-31' })).toThrow('it cannot be voided on 2024-01-31')

  voidPayment(db, id, { date: '2024-02-01' })
  expect(getInvoice(db, invoiceId)).toMatchObject({ derivedStatus: 'issued', totals: { paid: 0, balance: 10_000 } })
  expect(listUndeposited(db).rows).toEqual([])
  expect(balanceOf('1100')).toBe(0)
  expect(balanceOf('1200')).toBe(10_000)
  expect(() => voidPayment(db, id)).toThrow('That payment was taken back already.')
  // An invoice without payments can be voided.
  voidInvoice(db, invoiceId)
})

test('before the day on which a payment is taken back, the ageing still counts it, as the ledger does', () => {
  voidPayment(db, pay({ date: '2024-02-10', amount: 4000 }), { date: '2024-03-05' })
  pay({ date: '2024-03-10' })
  const owed = { '2024-02-09': 10_000, '2024-02-10': 6000, '2024-03-04': 6000, '2024-03-05': 10_000, '2024-03-10': 0 }
  for (const [asOf, cents] of Object.entries(owed)) {
    expect([arAging(db, { asOf }).total, ledgerOf(db, '1200', asOf)], asOf).toEqual([cents, cents])
  }
})

test('a payment is taken back with what its entry was corrected to', () => {
  const id = pay()
  const wrong = getEntry(db, getInvoice(db, invoiceId)?.payments[0]?.entry_id ?? 0)
  correctEntry(db, wrong?.id ?? 0, {
    date: '2024-02-01',
    lines: [
      { accountId: existingAccount(db, '1010').id, debit: 10_000 },
      { accountId: existingAccount(db, '1200').id, credit: 10_000 },
    ],
  })
  voidPayment(db, id)
  expect([balanceOf('1000'), balanceOf('1010'), balanceOf('1200')]).toEqual([0, 0, 10_000])
})

test('only an issued invoice takes a payment', () => {
  const draft = invoice({ issue: false })
  expect(() => pay({ invoiceId: draft })).toThrow('Invoice 1002 is draft; only an issued invoice can take a payment')
  voidInvoice(db, draft)
  expect(() => pay({ invoiceId: draft })).toThrow('Invoice 1002 is void; only an issued invoice can take a payment')
})

test.each([
  ['2024-02-01', 0, 'current'],
  ['2024-03-01', 0, 'current'],
  ['2024-03-02', 1, '1-30'],
  ['2024-03-31', 30, '1-30'],
  ['2024-04-01', 31, '31-60'],
  ['2024-05-30', 90, '61-90'],
  ['2024-05-31', 91, '90+'],
])('at %s an invoice due on 1 March is %i days late: %s', (asOf, daysLate, bucket) => {
  const report = arAging(db, { asOf })
  expect(report.rows).toMatchObject([{ number: '1001', customer_name: 'Ann', balance: 10_000, daysLate, bucket }])
  expect(report.buckets).toEqual({ current: 0, '1-30': 0, '31-60': 0, '61-90': 0, '90+': 0, [bucket]: 10_000 })
  expect(report.total).toBe(10_000)
})

test('the ageing knows only what had happened by its date', () => {
  invoice({ issue: false })
  voidInvoice(db, invoice())
  pay({ date: '2024-02-10', amount: 2500 })
  change(
    db,
    "INSERT INTO credit_applications (credit_id, invoice_id, applied_date, amount_cents) VALUES (1, ?, '2024-02-20', 500)",
    invoiceId,
  )
  const balances = (asOf: string) => arAging(db, { asOf }).rows.map(({ balance }) => balance)
  expect(balances('2024-01-30')).toEqual([])
  expect(balances('2024-02-09')).toEqual([10_000])
  expect(balances('2024-02-10')).toEqual([7500])
  expect(balances('2024-02-20')).toEqual([7000])
  pay({ date: '2024-03-01', amount: 7000 })
  expect(balances('2024-03-01')).toEqual([])
  for (const asOf of ['', '2024-02-30']) expect(() => balances(asOf)).toThrow('An ageing report needs an as-of date')
})

test('the ageing knows of a payment taken back by another program, and of one that was undone with its transaction', () => {
  const folder = mkdtempSync(join(tmpdir(), 'ageing-'))
  const path = join(folder, 'company.orvane')
  db = newBooks(path)
  createCustomer(db, { name: 'Ann' })
  invoiceId = invoice()
  const owed = () => arAging(db, { asOf: '2024-12-31' }).total
  const payAndFail = () => {
    pay()
    throw new Error(`Then ${owed()} was owed.`)
  }
  expect(() => transact(db, payAndFail)).toThrow('Then 0 was owed.')
  expect(owed()).toBe(10_000)
  pay()
  expect(owed()).toBe(0)
  const other = new Database(path)
  other.exec('UPDATE payments SET voided = 1')
  other.close()
  expect(owed()).toBe(10_000)
  db.close()
  rmSync(folder, { recursive: true })
})
