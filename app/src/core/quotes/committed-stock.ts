/**
 * How much stock open orders have promised, and which items they promise more of than there is. A promise moves no
 * stock.
 */
import { today } from '../dates'
import { groupedBy } from '../grouping'
import { type Books, rows } from '../ledger/books'
import { onHandOf, shippedMilli } from './order-fulfilment'
import { isLate } from './order-lists'
import { ORDERS, openAgain } from './order-status'

/** Quantities are thousandths. */
interface CommittedStockRow {
  itemId: number
  code: string
  name: string
  tracked: boolean
  committedMilli: number
  /** How many open orders have a line for the item. */
  orders: number
  /** Null for an item that is not counted. */
  onHandMilli: number | null
  /** On hand less committed: below zero when more is promised than there is. */
  availableMilli: number | null
  shortMilli: number
}

/** The quantity of each item that open orders still have to deliver, by item code. */
export const committedStock = (db: Books, { itemId }: { itemId?: number | null } = {}): CommittedStockRow[] =>
  rows<Pick<CommittedStockRow, 'itemId' | 'code' | 'name' | 'committedMilli' | 'orders'> & { tracked: 0 | 1 }>(
    db,
    `SELECT t.id AS itemId, t.code, t.name, t.tracked, SUM(l.qty_milli - ${shippedMilli('l')}) AS committedMilli,
       COUNT(DISTINCT l.so_id) AS orders
     FROM ${ORDERS} o CROSS JOIN so_lines l ON l.so_id = o.id JOIN items t ON t.id = l.item_id
     WHERE o.status = 'open' AND (@itemId IS NULL OR t.id = @itemId)
     GROUP BY t.id HAVING committedMilli > 0 ORDER BY t.code`,
    { itemId: itemId ?? null, ...openAgain(db) },
  ).map((item) => {
    const onHandMilli = item.tracked ? onHandOf(db, item.itemId) : null
    const availableMilli = onHandMilli === null ? null : onHandMilli - item.committedMilli
    return {
      ...item,
      tracked: item.tracked === 1,
      onHandMilli,
      availableMilli,
      shortMilli: Math.max(0, -(availableMilli ?? 0)),
    }
  })

/** An order line that waits for stock. */
interface BackorderLine {
  id: number
  number: string
  promised_date: string | null
  customer_name: string
  order_date: string
  so_line_id: number
  description: string
  owed_milli: number
  late: boolean
}

export interface BackorderReport {
  asOf: string
  items: (Omit<CommittedStockRow, 'orders'> & { orders: BackorderLine[] })[]
  shortItems: number
}

/**
 * The items that open orders need more of than there is, each with the orders that wait for it, in the order to serve
 * them.
 */
export function backorders(db: Books, { asOf }: { asOf?: string | null } = {}): BackorderReport {
  const day = asOf || today()
  const waiting = groupedBy(waitingLines(db), ({ itemId }) => itemId)
  const ordersFor = (item: CommittedStockRow): BackorderLine[] =>
    (waiting.get(item.itemId) ?? []).map(({ itemId, ...line }) => ({ ...line, late: isLate(line, day) }))
  const items = committedStock(db)
    .filter(({ shortMilli }) => shortMilli > 0)
    .map((item) => ({ ...item, orders: ordersFor(item) }))
  return { asOf: day, items, shortItems: items.length }
}

/** Every line of an open order with an item still to be delivered, in the order to serve them. */
const waitingLines = (db: Books): (Omit<BackorderLine, 'late'> & { itemId: number })[] =>
  rows(
    db,
    `SELECT l.item_id AS itemId, o.id, o.number, o.promised_date, c.name AS customer_name, o.order_date,
       l.id AS so_line_id, l.description, l.qty_milli - ${shippedMilli('l')} AS owed_milli
     FROM ${ORDERS} o CROSS JOIN so_lines l ON l.so_id = o.id JOIN customers c ON c.id = o.customer_id
     WHERE o.status = 'open' AND l.item_id IS NOT NULL AND owed_milli > 0
     ORDER BY o.promised_date IS NULL, o.promised_date, o.order_date, o.id, l.id`,
    openAgain(db),
  )
