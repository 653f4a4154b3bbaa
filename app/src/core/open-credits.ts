/** The credit that is still to be used, on both sides: customers' notes and vendors' notes. */
import type { Books } from './ledger/books'
import { listVendorCredits } from './purchasing/vendor-credits'
import { listCreditMemos } from './sales/credit-notes'

export const openCredits = (db: Books) => ({
  customers: summed(listCreditMemos(db, { onlyOpen: true })),
  vendors: summed(listVendorCredits(db, { onlyOpen: true })),
})

const summed = <Note extends { totals: { remaining: number } }>(rows: Note[]) => ({
  count: rows.length,
  total: rows.reduce((sum, { totals }) => sum + totals.remaining, 0),
  rows,
})
