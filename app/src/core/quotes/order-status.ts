/**
 * Where an order stands. One that was invoiced in full is closed by that; when a voided invoice leaves something of it
 * owed again, it is open again, and nobody has to remember to open it.
 */
import { type Books, rows } from '../ledger/books'
import { SHIPPED } from './order-fulfilment'

/** Why an order closes by itself. */
export const IN_FULL = 'invoiced in full'

/** The present moment as an order notes its steps, to the millisecond: "2026-03-31T14:05:09.120Z". */
export const stepTime = (): string => new Date().toISOString()

/** The orders as they stand, for a query to select from that is also given what `openAgain` finds. */
export const ORDERS = `(
  SELECT id, number, customer_id, order_date, promised_date, IIF(again, 'open', status) AS status, memo, ship_to,
    customer_ref, job_id, estimate_id, IIF(again, '', close_reason) AS close_reason, created_at, opened_at,
    IIF(again, NULL, closed_at) AS closed_at
  FROM (SELECT *, id IN (SELECT value FROM json_each(@openAgain)) AS again FROM sales_orders))`

/**
 * Finds the orders that a voided invoice has opened again, or whether one order is among them. Void invoices are few, so
 * the query starts from those, however many orders there are.
 */
export function openAgain(db: Books, orderId?: number): { openAgain: string } {
  const found = rows<{ id: number }>(
    db,
    `SELECT DISTINCT o.id
     FROM invoices v JOIN so_fulfilments f ON f.invoice_id = v.id JOIN so_lines l ON l.id = f.so_line_id
       JOIN sales_orders o ON o.id = l.so_id
     WHERE v.status = 'void' AND o.status = 'closed' AND o.close_reason = @inFull AND l.qty_milli > ${SHIPPED}
       ${orderId === undefined ? '' : 'AND o.id = @orderId'}`,
    { inFull: IN_FULL, orderId: orderId ?? null },
  )
  return { openAgain: JSON.stringify(found.map(({ id }) => id)) }
}
