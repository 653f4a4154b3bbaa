/**
 * The status of an order. It closes by itself when it has been invoiced in full. If such an invoice is voided later,
 * the order counts as open again, and nobody has to reopen it.
 */
import { type Books, rows } from '../ledger/books'
import { shippedMilli } from './order-fulfilment'

/** The reason that is stored when an order closes by itself. */
export const IN_FULL = 'invoiced in full'

/** The present time in the form that orders store, to the millisecond: "2026-03-31T14:05:09.120Z". */
export const stepTime = (): string => new Date().toISOString()

/**
 * The orders with their true status, for queries to select from. The query also needs the parameter that `openAgain`
 * returns.
 */
export const ORDERS = `(
  SELECT id, number, customer_id, order_date, promised_date, IIF(again, 'open', status) AS status, memo, ship_to,
    customer_ref, job_id, estimate_id, IIF(again, '', close_reason) AS close_reason, created_at, opened_at,
    IIF(again, NULL, closed_at) AS closed_at
  FROM (SELECT *, id IN (SELECT value FROM json_each(@openAgain)) AS again FROM sales_orders))`

/**
 * Finds the closed orders that count as open again because an invoice was voided; with an id, only that order if it is
 * one. The query starts from the void invoices, since these are few.
 */
export function openAgain(db: Books, orderId?: number): { openAgain: string } {
  const found = rows<{ id: number }>(
    db,
    `SELECT DISTINCT o.id
     FROM invoices v JOIN so_fulfilments f ON f.invoice_id = v.id JOIN so_lines l ON l.id = f.so_line_id
       JOIN sales_orders o ON o.id = l.so_id
     WHERE v.status = 'void' AND o.status = 'closed' AND o.close_reason = @inFull AND l.qty_milli > ${shippedMilli('l')}
       ${orderId === undefined ? '' : 'AND o.id = @orderId'}`,
    { inFull: IN_FULL, orderId: orderId ?? null },
  )
  return { openAgain: JSON.stringify(found.map(({ id }) => id)) }
}
