import { beforeEach, expect, test } from 'vitest'
import { accountByCode, createAccount } from '../../src/core/ledger/accounts'
import { type Books, change } from '../../src/core/ledger/books'
import { codeFor, codeIfAny, findFor, pickFor, type Sought, setDuties } from '../../src/core/ledger/own-accounts'
import { newBooks } from '../books'

let db: Books
beforeEach(() => {
  db = newBooks()
})

/** Earlier versions deleted accounts that the program needs. */
const remove = (code: string) => change(db, 'DELETE FROM accounts WHERE code = ?', code)

test('a company that has chosen no accounts uses the usual numbers, and none is created for it', () => {
  remove('1000')
  expect([codeFor(db, 'bank'), codeFor(db, 'salesTax')]).toEqual(['1000', '2200'])
  expect(accountByCode(db, '1000')).toBeNull()
})

test('the account chosen for a purpose is used, until it is deleted', () => {
  setDuties(db, { salesTax: '2700' })
  expect([codeFor(db, 'salesTax'), codeIfAny(db, 'salesTax')]).toEqual(['2700', '2700'])
  remove('2700')
  expect(codeIfAny(db, 'salesTax')).toBe('')
})

test('whoever needs an account that there is none of yet makes it in a free number; whoever looks does not', () => {
  change(db, "UPDATE accounts SET name = 'Advertising' WHERE code = '6450'")
  setDuties(db, { badDebts: null })
  expect(codeIfAny(db, 'badDebts')).toBe('')
  expect([codeFor(db, 'badDebts'), codeFor(db, 'badDebts')]).toEqual(['6451', '6451'])
  expect(accountByCode(db, '6451')).toMatchObject({ name: 'Bad Debts', type: 'expense', cash_like: 0 })
})

test('an account that a person has created with the usual name is used, and no new one is made', () => {
  change(db, "UPDATE accounts SET name = 'Advertising' WHERE code = '6450'")
  setDuties(db, { badDebts: null })
  createAccount(db, { code: '70210', name: 'Bad debts', type: 'expense' })
  expect(codeFor(db, 'badDebts')).toBe('70210')
})

test('another account steps in for a missing one only while a company uses the usual numbers', () => {
  const sought: Sought = { purpose: 'badDebts', what: 'bad debts', type: 'expense' }
  remove('6450')
  expect(pickFor(db, sought).code).toBe('6500')
  setDuties(db, { badDebts: null })
  expect(findFor(db, sought)).toBeNull()
  expect(pickFor(db, { ...sought, named: '6600' }).code).toBe('6600')
  expect(findFor(db, sought)).toBeNull()
  expect(pickFor(db, { ...sought, named: '1000' })).toMatchObject({ code: '6450', name: 'Bad Debts' })
})
