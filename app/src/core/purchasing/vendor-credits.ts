/** Credit notes had from vendors. Nothing of their money is stored but their lines and what was used of them. */
import { type Books, rows } from '../ledger/books'

export interface VendorCreditRow {
  id: number
  vendor_id: number
  /** The number on the vendor's note; may be empty. */
  reference: string
  credit_date: string
  status: 'draft' | 'entered' | 'void'
  reason: string
  memo: string
  entry_id: number | null
  created_at: string
  entered_at: string | null
  voided_at: string | null
  class_id?: number | null
}

export interface VendorCreditTotals {
  total: number
  applied: number
  refunded: number
  /** Applied and refunded together. */
  used: number
  /** What can still be used. Only an entered credit has anything. */
  remaining: number
}

export interface ListedVendorCredit extends VendorCreditRow {
  vendor_name: string
  totals: VendorCreditTotals
}

export interface VendorCreditListOptions {
  vendorId?: number | null
  /** Only the credits that have something left to use. */
  onlyOpen?: boolean | null
}

/** Every credit with its money, newest first. */
export function listVendorCredits(db: Books, { vendorId, onlyOpen }: VendorCreditListOptions = {}) {
  const found = rows<VendorCreditRow & { vendor_name: string; total: number; applied: number; refunded: number }>(
    db,
    `SELECT n.*, v.name AS vendor_name,
       (SELECT IFNULL(SUM(amount_cents), 0) FROM vendor_credit_lines WHERE credit_id = n.id) AS total,
       (SELECT IFNULL(SUM(amount_cents), 0) FROM vendor_credit_applications WHERE credit_id = n.id) AS applied,
       (SELECT IFNULL(SUM(amount_cents), 0) FROM vendor_credit_refunds WHERE credit_id = n.id) AS refunded
     FROM vendor_credits n JOIN vendors v ON v.id = n.vendor_id
     WHERE ${vendorId ? 'n.vendor_id = @vendorId' : 'TRUE'} ORDER BY n.credit_date DESC, n.id DESC`,
    { vendorId: vendorId ?? null },
  )
  return found
    .map(({ total, applied, refunded, ...credit }): ListedVendorCredit => {
      const used = applied + refunded
      const remaining = credit.status === 'entered' ? total - used : 0
      return { ...credit, totals: { total, applied, refunded, used, remaining } }
    })
    .filter(({ totals }) => !onlyOpen || totals.remaining > 0)
}
