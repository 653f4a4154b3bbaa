/** The people and firms that a business sells to. */
import { type Books, insert, row, rows } from '../ledger/books'
import { type NewParty, type PartyRow, readParty } from '../trade/parties'

export type CustomerRow = PartyRow

/** The customer that a document is addressed to, in the columns that are read together with the document. */
export interface Addressee {
  customer_name: string
  customer_email: string
  customer_address: string
}

/** The columns of `Addressee` in SQL, for a customer `c`. */
export const addresseeOf = (c: string): string =>
  `${c}.name AS customer_name, ${c}.email AS customer_email, ${c}.address AS customer_address`

export const createCustomer = (db: Books, customer: NewParty): number =>
  insert(db, 'customers', readParty(customer, 'customer'))

export function existingCustomer(db: Books, id: number): CustomerRow {
  const customer = row<CustomerRow>(db, 'SELECT * FROM customers WHERE id = ?', id)
  if (!customer) throw new Error(`No customer ${id}`)
  return customer
}

/** Customers by name, without the archived ones unless they are asked for. */
export const listCustomers = (db: Books, { includeArchived = false } = {}): CustomerRow[] =>
  rows(db, 'SELECT * FROM customers WHERE archived_at IS NULL OR ? ORDER BY name', includeArchived ? 1 : 0)
