import { expect, test } from 'vitest'
import { createAsset } from '../../src/core/assets/recording'
import { createRecurring } from '../../src/core/closing/recurring-entries/recurring-writing'
import { createCustomer } from '../../src/core/customers/customers'
import { archiveAccount, unarchiveAccount } from '../../src/core/ledger/account-archiving'
import { changeAccount } from '../../src/core/ledger/account-changing'
import { usesOf } from '../../src/core/ledger/account-uses'
import { accountByCode, createAccount, listAccounts } from '../../src/core/ledger/accounts'
import { postEntry } from '../../src/core/ledger/journal'
import { createWorker } from '../../src/core/payroll/workers'
import { createBill } from '../../src/core/purchasing/bill-writing'
import { createVendor } from '../../src/core/purchasing/vendors'
import { createSalesOrder } from '../../src/core/quotes/orders'
import { createInvoice } from '../../src/core/sales/invoice-writing'
import { createItem } from '../../src/core/sales/items'
import { newBooks, work } from '../books'

test('an account is made with its number and name trimmed, under a parent of its own type', () => {
  const db = newBooks()
  const parentId = accountByCode(db, 1500)?.id
  const id = createAccount(db, { code: ' 1550 ', name: ' Vans ', type: 'asset', parentId })
  expect(accountByCode(db, '1550')).toMatchObject({ id, name: 'Vans', cash_like: 0, parent_id: parentId })
})

test.each([
  [{ type: 'income', code: '', name: '' }, 'Unknown account type: income'],
  [{ type: 'constructor', code: '1', name: 'x' }, 'Unknown account type: constructor'],
  [{ type: 'asset', code: ' ', name: 'x' }, 'An account needs a number'],
  [{ type: 'asset', code: '1', name: ' ' }, 'An account needs a name'],
  [{ type: 'asset', code: '1', name: 'x', parentId: 999 }, 'No parent account 999'],
  [{ type: 'revenue', code: '1', name: 'x', parentId: 1 }, 'A revenue account cannot sit under a asset account'],
  [{ type: 'asset', code: '1000', name: 'x' }, 'UNIQUE constraint failed: accounts.code'],
])('%o is refused', (account, sentence) => {
  expect(() => createAccount(newBooks(), account as Parameters<typeof createAccount>[1])).toThrow(sentence)
})

test('an account that something was posted to or names is archived, until it is used again, and another is deleted', () => {
  const db = newBooks()
  postEntry(db, {
    date: '2026-05-01',
    lines: [
      { code: 6950, debit: 100 },
      { code: 1000, credit: 100 },
    ],
  })
  const idOf = (code: string) => accountByCode(db, code)?.id ?? 0
  expect(archiveAccount(db, idOf('6950'))).toMatchObject({ archived: true, deleted: false })
  expect(archiveAccount(db, idOf('6990'))).toEqual({ archived: false, deleted: true })
  createAccount(db, { code: '1411', name: 'Prepaid rent', type: 'asset', parentId: idOf('1400') })
  expect(archiveAccount(db, idOf('1400'))).toMatchObject({ archived: true, deleted: false })

  const codes = (options?: { includeArchived: boolean }) => listAccounts(db, options).map(({ code }) => code)
  expect(codes()).not.toContain('6950')
  expect(codes({ includeArchived: true })).toContain('6950')
  unarchiveAccount(db, idOf('6950'))
  expect(codes()).toContain('6950')
  expect(() => unarchiveAccount(db, 999)).toThrow('No account 999')
})

test('an account that the program posts to stays, until another does its work', () => {
  const db = newBooks()
  const archive = (code: string) => archiveAccount(db, accountByCode(db, code)?.id ?? 0)
  expect(() => archive('2200')).toThrow(
    'The program posts to 2200 Sales Tax Payable. Open the account that is to do that',
  )
  for (const code of ['1100', '1200', '2000']) expect(() => archive(code)).toThrow('so it stays')
  changeAccount(db, { id: accountByCode(db, '2700')?.id ?? 0, does: ['salesTax'] })
  expect(archive('2200')).toEqual({ archived: false, deleted: true })
})

test('whoever takes an account out of use is told what would still post there', () => {
  const db = newBooks()
  const uses = (code: string) => usesOf(db, accountByCode(db, code)?.id ?? 0)
  const date = '2026-05-01'
  createCustomer(db, { name: 'Ann' })
  createVendor(db, { name: 'Ben' })
  for (const _ of ['one', 'two']) createInvoice(db, { customerId: 1, issueDate: date, lines: [work(500), work(700)] })
  createItem(db, { code: 'OIL', name: 'Oil', revenueAccountCode: '4000' })
  createSalesOrder(db, { customerId: 1, orderDate: date, lines: [work(500)].map((line) => ({ ...line, qty: 1000 })) })
  expect(uses('4000')).toEqual(['2 drafts', '1 order', '1 item'])

  createBill(db, { vendorId: 1, billDate: date, lines: [{ accountCode: '6850', amount: 500 }] })
  createWorker(db, { name: 'Cho', payBasis: 'hourly', rate: 2000, expenseCode: '6850' })
  createAsset(db, { name: 'Van', acquiredDate: date, cost: 90_000, lifeMonths: 60 })
  const lines = [
    { accountCode: '6850', debit: 100 },
    { accountCode: '1000', credit: 100 },
  ]
  createRecurring(db, { name: 'Wear', frequency: 'monthly', startDate: date, lines })
  expect(uses('6850')).toEqual(['1 asset', '1 recurring item', '1 person', '1 draft'])
  expect(uses('6990')).toEqual([])
})
