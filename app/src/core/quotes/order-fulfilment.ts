/**
 * How much of an order has been invoiced, and how much is still to be delivered. This is worked out from the invoices
 * on every read, drafts included, and never stored. So voiding an invoice puts its quantities back on order.
 */
import { type Books, rows } from '../ledger/books'
import { lineAmount, sumOf } from '../ledger/money'
import { getItemStock } from '../stockroom/stock'

interface OrderLineRow {
  id: number
  so_id: number
  description: string
  item_id: number | null
  revenue_account_id: number
  qty_milli: number
  unit_price_cents: number
  amount_cents: number
  /** As it was quoted. Null where that is decided when the line is invoiced. */
  taxable: 0 | 1 | null
  sort_order: number
}

/** Quantities are thousandths. */
export interface OrderLine extends OrderLineRow {
  item_code: string | null
  tracked: 0 | 1 | null
  revenue_code: string
  shippedMilli: number
  remainingMilli: number
  remainingCents: number
  /** The item's stock; null for an item whose stock is not counted. */
  onHandMilli: number | null
  /** How much more stock this line needs than there is. */
  shortMilli: number
}

interface OrderFulfilment {
  lines: OrderLine[]
  orderedMilli: number
  shippedMilli: number
  remainingMilli: number
  remainingCents: number
  /** Whether everything has been invoiced. */
  complete: boolean
}

/** The quantity of an order line `l` that is on invoices, in SQL. */
export const shippedMilli = (l: string): string => `(
  SELECT IFNULL(SUM(f.qty_milli), 0) FROM so_fulfilments f JOIN invoices i ON i.id = f.invoice_id
  WHERE f.so_line_id = ${l}.id AND i.status <> 'void')`

export function fulfilment(db: Books, orderId: number): OrderFulfilment {
  const found = rows<OrderLineRow & Pick<OrderLine, 'item_code' | 'tracked' | 'revenue_code' | 'shippedMilli'>>(
    db,
    `SELECT l.*, t.code AS item_code, t.tracked, a.code AS revenue_code, ${shippedMilli('l')} AS shippedMilli
     FROM so_lines l JOIN accounts a ON a.id = l.revenue_account_id LEFT JOIN items t ON t.id = l.item_id
     WHERE l.so_id = ? ORDER BY l.sort_order, l.id`,
    orderId,
  )
  // Many lines may have the same item.
  const items = new Set(found.flatMap(({ item_id, tracked }) => (tracked && item_id) || []))
  const onHand = new Map([...items].map((id) => [id, onHandOf(db, id)]))
  const lines = found.map((line): OrderLine => {
    const remainingMilli = Math.max(0, line.qty_milli - line.shippedMilli)
    const onHandMilli = onHand.get(line.item_id ?? 0) ?? null
    return {
      ...line,
      remainingMilli,
      remainingCents: lineAmount(remainingMilli, line.unit_price_cents),
      onHandMilli,
      shortMilli: onHandMilli === null ? 0 : Math.max(0, remainingMilli - onHandMilli),
    }
  })
  const sum = (of: (line: OrderLine) => number) => sumOf(lines, of)
  const remainingMilli = sum((line) => line.remainingMilli)
  return {
    lines,
    orderedMilli: sum((line) => line.qty_milli),
    shippedMilli: sum((line) => line.shippedMilli),
    remainingMilli,
    remainingCents: sum((line) => line.remainingCents),
    complete: remainingMilli === 0,
  }
}

export const onHandOf = (db: Books, itemId: number): number => getItemStock(db, itemId)?.onHand ?? 0
