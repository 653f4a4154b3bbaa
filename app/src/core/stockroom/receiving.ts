/** Goods that come in on bills, and go back when a bill is voided. The bill's own entry carries their value. */
import { type Books, change } from '../ledger/books'

export interface BillReceipt {
  billId: number
  date: string
  entryId?: number | null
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

/** Sends back all that a bill brought, at the value it came in at, whatever was sold since. */
export function unreceiveBill(db: Books, { billId, date, entryId }: BillReceipt): { moves: number } {
  const moves = change(
    db,
    `INSERT INTO stock_moves (item_id, moved_on, kind, qty_milli, value_cents, bill_id, entry_id, note)
     SELECT item_id, ?, 'return', -qty_milli, -value_cents, bill_id, ?, 'bill voided'
     FROM stock_moves WHERE bill_id = ? AND kind = 'receipt' ORDER BY id`,
    date,
    entryId ?? null,
    billId,
  )
  return { moves }
}
