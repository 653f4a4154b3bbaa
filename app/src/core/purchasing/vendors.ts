/** The people and firms that a business buys from. */
import { textOf, wholeNumber } from '../input'
import { existingAccount } from '../ledger/accounts'
import { type Books, change, insert, row, rows, value } from '../ledger/books'
import { LAST_DATE } from '../ledger/ranges'
import { BILL_IS_OWED, BILL_SUMS } from './totals'

export interface VendorRow {
  id: number
  name: string
  email: string
  phone: string
  address: string
  /** Days from a bill's date to its due date. */
  terms_days: number
  /** Takes the bill lines that name no account. */
  default_account_id: number | null
  notes: string
  archived_at: string | null
  created_at: string
}

export interface NewVendor {
  name: string
  email?: string | null
  phone?: string | null
  address?: string | null
  termsDays?: number | null
  defaultAccountCode?: string | null
  notes?: string | null
}

export function createVendor(db: Books, vendor: NewVendor): number {
  const name = textOf(vendor.name).trim()
  if (!name) throw new Error('A vendor needs a name')
  const termsDays = wholeNumber(vendor.termsDays ?? 30)
  if (termsDays === null || termsDays < 0) throw new Error('Terms must be a whole number of days')
  const account = vendor.defaultAccountCode ? existingAccount(db, vendor.defaultAccountCode) : null
  return insert(
    db,
    `INSERT INTO vendors (name, email, phone, address, terms_days, default_account_id, notes)
     VALUES (?, ?, ?, ?, ?, ?, ?)`,
    name,
    textOf(vendor.email),
    textOf(vendor.phone),
    textOf(vendor.address),
    termsDays,
    account?.id ?? null,
    textOf(vendor.notes),
  )
}

export interface ListedVendor extends VendorRow {
  default_account_code: string | null
  default_account_name: string | null
}

/** Vendors by name, without the archived ones unless they are asked for. */
export const listVendors = (db: Books, { includeArchived = false } = {}): ListedVendor[] =>
  rows(
    db,
    `SELECT v.*, a.code AS default_account_code, a.name AS default_account_name
     FROM vendors v LEFT JOIN accounts a ON a.id = v.default_account_id
     WHERE v.archived_at IS NULL OR ? ORDER BY v.name`,
    includeArchived ? 1 : 0,
  )

export function existingVendor(db: Books, id: number): VendorRow {
  const vendor = row<VendorRow>(db, 'SELECT * FROM vendors WHERE id = ?', id)
  if (!vendor) throw new Error(`No vendor ${id}`)
  return vendor
}

/** Takes a vendor out of use for good. The bills stay. */
export function archiveVendor(db: Books, id: number): true {
  const vendor = existingVendor(db, id)
  const unpaid = value<number>(
    db,
    `SELECT COUNT(*) FROM ${BILL_SUMS} WHERE vendor_id = @id AND status = 'entered' AND ${BILL_IS_OWED}`,
    { id: vendor.id, asOf: LAST_DATE },
  )
  if (unpaid) throw new Error(`That vendor still has ${unpaid} unpaid bill(s). Pay or void them first.`)
  change(db, "UPDATE vendors SET archived_at = datetime('now') WHERE id = ?", vendor.id)
  return true
}
