/** The operations of the customers. */
import { createCustomer, customerAsGiven, listCustomers, updateCustomer } from '../core/customers/customers'
import { editing, onBooks } from './engine'

export const customers = {
  'customers:list': onBooks((db) => listCustomers(db)),
  'customers:create': onBooks(createCustomer),
  'customers:update': editing((db, { id }) => customerAsGiven(db, id), updateCustomer),
}
