/** The operations of buying: vendors, bills, and what is owed on them. */
import { apAging } from '../core/purchasing/ageing'
import { enterBill, voidBill } from '../core/purchasing/bill-entering'
import { createBill } from '../core/purchasing/bill-writing'
import { getBill, listBills, upcomingBills } from '../core/purchasing/bills'
import { payBill } from '../core/purchasing/payments'
import { archiveVendor, createVendor, listVendors } from '../core/purchasing/vendors'
import type { VoidOptions } from '../core/trade/voiding'
import { type ById, onBooks } from './engine'

export const purchasing = {
  'vendors:list': onBooks((db) => listVendors(db)),
  'vendors:create': onBooks(createVendor),
  'vendors:archive': onBooks((db, { id }: ById) => archiveVendor(db, id)),

  'bills:list': onBooks(listBills),
  'bills:get': onBooks((db, { id }: ById) => getBill(db, id)),
  'bills:create': onBooks(createBill),
  'bills:enter': onBooks((db, { id }: ById) => enterBill(db, id)),
  'bills:void': onBooks((db, { id, ...options }: ById & VoidOptions) => voidBill(db, id, options)),
  'bills:pay': onBooks(payBill),
  'bills:upcoming': onBooks(upcomingBills),
  'reports:apAging': onBooks(apAging),
}
