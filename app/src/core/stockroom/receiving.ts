/** Goods that come in on bills, and go back when a bill is voided. The bill's own entry carries their value. */
import { type Books, change } from '../ledger/books'
import { type Returned, returnGoods } from './moves'

interface BillReceipt extends Returned {
  billId: number
}

/** Records a receipt for each line of a tracked item, at what the line costs. */
export function receiveFromBill(db: Books, { billId, date, entryId }: BillReceipt): { moves: number } {
  const moves = change(
    db,
    `INSERT INTO stock_moves (item_id, moved_on, kind, qty_milli, value_cents, bill_id, entry_id, note)
     SELECT l.item_id, ?, 'receipt', l.qty_milli, l.amount_cents, l.bill_id, ?, l.description
     FROM bill_lines l JOIN items i ON i.id = l.item_id
     WHERE l.bill_id = ? AND i.tracked = 1 AND l.qty_milli > 0 ORDER BY l.id`,
    date,
    entryId ?? null,
    billId,
  )
  return { moves }
}

/** Sends back all that a voided bill brought. */
export const unreceiveBill = (db: Books, { billId, ...returned }: BillReceipt) =>
  returnGoods(db, 'bill', billId, returned)
