/** The people and firms that a business sells to. */
import { type Books, insert, row, rows, update } from '../ledger/books'
import { type NewParty, type PartyChange, type PartyRow, partyAsGiven, readParty } from '../trade/parties'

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

export const customerAsGiven = (db: Books, id: number): NewParty => partyAsGiven(existingCustomer(db, id))

/** Changes what is known of a customer. Documents that are there already keep their due dates. */
export function updateCustomer(db: Books, { id, ...change }: PartyChange<NewParty>): true {
  update(db, 'customers', id, readParty({ ...customerAsGiven(db, id), ...change }, 'customer'))
  return true
}

/** Customers by name, without the archived ones unless they are asked for. */
export const listCustomers = (db: Books, { includeArchived = false } = {}): CustomerRow[] =>
  rows(db, 'SELECT * FROM customers WHERE archived_at IS NULL OR ? ORDER BY name', includeArchived ? 1 : 0)
