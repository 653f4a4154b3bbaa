/** Tells which payments on links still have to be recorded. */

import { tellsOf } from '../banking/bank-rows'

/**
 * The payments that wait, for queries to select from. One that the card feed has brought too is in the books once it is
 * recorded on its invoice from there.
 */
export const WAITING = `(
  SELECT * FROM pay_link_payments c
  WHERE recorded_at IS NULL AND NOT EXISTS (
    SELECT 1 FROM bank_rows r JOIN payments p ON p.invoice_id = c.invoice_id AND ${tellsOf('r', 'p.entry_id')}
    WHERE r.reference = c.balance_txn AND r.reference <> '' AND p.voided = 0))`
