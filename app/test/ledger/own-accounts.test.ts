import { beforeEach, expect, test } from 'vitest'
import { accountByCode, createAccount } from '../../src/core/ledger/accounts'
import { type Books, change } from '../../src/core/ledger/books'
import { accountFor, accountIfAny, type Choice, findFor, pickFor, setDuties } from '../../src/core/ledger/own-accounts'
import { newBooks } from '../books'

let db: Books
beforeEach(() => {
  db = newBooks()
})

/** Earlier versions deleted accounts that the program needs. */
const remove = (code: string) => change(db, 'DELETE FROM accounts WHERE code = ?', code)

test('a company that has chosen no accounts uses the usual numbers, and none is created for it', () => {
  remove('1000')
  expect(accountFor(db, 'salesTax').code).toBe('2200')
  expect(() => accountFor(db, 'bank')).toThrow('No Cash in Bank account numbered 1000')
  expect(accountByCode(db, '1000')).toBeNull()
})

test('the account chosen for a purpose is used, and once it is deleted, the one with the usual name', () => {
  setDuties(db, { salesTax: '2700' })
  expect([accountFor(db, 'salesTax').code, accountIfAny(db, 'salesTax')?.code]).toEqual(['2700', '2700'])
  remove('2700')
  expect(accountIfAny(db, 'salesTax')?.code).toBe('2200')
})

test('whoever needs an account that there is none of yet makes it in a free number; whoever looks does not', () => {
  change(db, "UPDATE accounts SET name = 'Advertising' WHERE code = '6450'")
  setDuties(db, { badDebts: null })
  expect(accountIfAny(db, 'badDebts')).toBeNull()
  expect([accountFor(db, 'badDebts').code, accountFor(db, 'badDebts').code]).toEqual(['6451', '6451'])
  expect(accountByCode(db, '6451')).toMatchObject({ name: 'Bad Debts', type: 'expense', cash_like: 0 })
})

test('an account that a person has created with the usual name is used, and no new one is made', () => {
  change(db, "UPDATE accounts SET name = 'Advertising' WHERE code = '6450'")
  setDuties(db, { badDebts: null })
  createAccount(db, { code: '70210', name: 'Bad debts', type: 'expense' })
  expect(accountFor(db, 'badDebts').code).toBe('70210')
})

test('another account steps in for a missing one only while a company uses the usual numbers', () => {
  const sought: Choice = { purpose: 'badDebts', what: 'bad debts', type: 'expense' }
  remove('6450')
  expect(pickFor(db, sought).code).toBe('6500')
  setDuties(db, { badDebts: null })
  expect(findFor(db, sought)).toBeNull()
  expect(pickFor(db, { ...sought, named: '6600' }).code).toBe('6600')
  expect(findFor(db, sought)).toBeNull()
  expect(pickFor(db, { ...sought, named: '1000' })).toMatchObject({ code: '6450', name: 'Bad Debts' })
})
