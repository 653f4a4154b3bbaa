/** The people and firms that a business sells to. */
import { textOf, wholeNumber } from '../input'
import { type Books, insert, row, rows } from '../ledger/books'

export interface CustomerRow {
  id: number
  name: string
  email: string
  phone: string
  address: string
  /** Days from an invoice's date to its due date. */
  terms_days: number
  notes: string
  archived_at: string | null
  created_at: string
}

export interface NewCustomer {
  name: string
  email?: string | null
  phone?: string | null
  address?: string | null
  /** As a number or as typed. */
  termsDays?: number | string | null
  notes?: string | null
}

export function createCustomer(db: Books, customer: NewCustomer): number {
  const name = textOf(customer.name).trim()
  if (!name) throw new Error('A customer needs a name')
  const termsDays = wholeNumber(customer.termsDays ?? 30)
  if (termsDays === null || termsDays < 0) throw new Error('Terms must be a whole number of days')
  return insert(
    db,
    'INSERT INTO customers (name, email, phone, address, terms_days, notes) VALUES (?, ?, ?, ?, ?, ?)',
    name,
    textOf(customer.email),
    textOf(customer.phone),
    textOf(customer.address),
    termsDays,
    textOf(customer.notes),
  )
}

export function existingCustomer(db: Books, id: number): CustomerRow {
  const customer = row<CustomerRow>(db, 'SELECT * FROM customers WHERE id = ?', id)
  if (!customer) throw new Error(`No customer ${id}`)
  return customer
}

/** Customers by name, without the archived ones unless they are asked for. */
export const listCustomers = (db: Books, { includeArchived = false } = {}): CustomerRow[] =>
  rows(db, 'SELECT * FROM customers WHERE archived_at IS NULL OR ? ORDER BY name', includeArchived ? 1 : 0)
