/** What is known of customers and vendors can be changed later. */
import { beforeEach, expect, test } from 'vitest'
import { createCustomer, listCustomers, updateCustomer } from '../../src/core/customers/customers'
import type { Books } from '../../src/core/ledger/books'
import { createVendor, listVendors, updateVendor } from '../../src/core/purchasing/vendors'
import { newBooks } from '../books'

let db: Books
beforeEach(() => {
  db = newBooks()
})

const ANN = { name: 'Ann', email: 'ann@mill.example', phone: '555 0100', termsDays: 14, notes: 'Rings twice' }

test.each([
  ['customer', createCustomer, updateCustomer, listCustomers],
  ['vendor', createVendor, updateVendor, listVendors],
] as const)('a change of a %s leaves everything else as it was', (_, create, update, list) => {
  const id = create(db, ANN)
  create(db, { name: 'Ben' })
  const [before] = list(db)
  update(db, { id, address: '1 Mill Lane', termsDays: 0 })
  expect(list(db)[0]).toEqual({ ...before, address: '1 Mill Lane', terms_days: 0 })
  for (const name of ['Ben', ' ']) expect(() => update(db, { id, name })).toThrow()
  expect(() => update(db, { id: 9, name: 'Cleo' })).toThrow('9')
  expect(list(db).map(({ name }) => name)).toEqual(['Ann', 'Ben'])
})

test('a vendor keeps the usual account until another one is chosen', () => {
  const id = createVendor(db, { ...ANN, defaultAccountCode: '5000' })
  updateVendor(db, { id, email: '' })
  expect(listVendors(db)).toMatchObject([{ email: '', default_account_code: '5000' }])
  updateVendor(db, { id, defaultAccountCode: null })
  expect(listVendors(db)).toMatchObject([{ default_account_code: null }])
})
