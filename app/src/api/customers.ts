/** The operations of the customers. */
import { createCustomer, listCustomers } from '../core/customers/customers'
import { onBooks } from './engine'

export const customers = {
  'customers:list': onBooks((db) => listCustomers(db)),
  'customers:create': onBooks(createCustomer),
}
