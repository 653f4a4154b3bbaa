/** The steps of a sales order: opening, closing and cancelling it. */
import { textOf } from '../input'
import { type Books, update } from '../ledger/books'
import { unitsOf } from '../ledger/money'
import { fulfilment } from './order-fulfilment'
import { IN_FULL, stepTime } from './order-status'
import { existingSalesOrder, type OrderRow } from './orders'

interface OrderStep {
  soId: number
  reason?: string | null
  /** When it happened; the present moment if left out. */
  on?: string | null
}

/** Opens a draft. Returns false if the order was open already. */
export function openSalesOrder(db: Books, { soId, on }: Omit<OrderStep, 'reason'>): boolean {
  const order = existingSalesOrder(db, soId)
  refuseCancelled(order)
  const { id, number, status } = order
  if (status === 'closed') {
    throw new Error(`Order ${number} is closed. Take a new order rather than re-opening this one.`)
  }
  if (status === 'open') return false
  update(db, 'sales_orders', id, { status: 'open', opened_at: textOf(on) || stepTime() })
  return true
}

/** Closes an order, even if something is still to be delivered, and returns how much that is. */
export function closeSalesOrder(db: Books, { soId, reason, on }: OrderStep) {
  const order = existingSalesOrder(db, soId)
  refuseCancelled(order)
  const { remainingMilli, remainingCents } = fulfilment(db, order.id)
  // This reason is reserved for orders that close by themselves, since those can open again by themselves.
  if (textOf(reason) === IN_FULL && remainingMilli > 0) {
    throw new Error(
      `Order ${order.number} is not ${IN_FULL}: ${unitsOf(remainingMilli)} still on order. Give another reason.`,
    )
  }
  endOrder(db, order.id, { status: 'closed', reason, on })
  return { closed: true as const, shortMilli: remainingMilli, shortCents: remainingCents }
}

/** Cancels an order. One that has an invoice, even a draft, cannot be cancelled. */
export function cancelSalesOrder(db: Books, { soId, reason }: Omit<OrderStep, 'on'>): true {
  const { id, number } = existingSalesOrder(db, soId)
  if (fulfilment(db, id).shippedMilli > 0) {
    throw new Error(`Order ${number} has already been invoiced in part. Close it instead, or credit the invoice first.`)
  }
  endOrder(db, id, { status: 'cancelled', reason })
  return true
}

interface OrderEnd extends Omit<OrderStep, 'soId'> {
  status: 'closed' | 'cancelled'
}

export const endOrder = (db: Books, id: number, { status, reason, on }: OrderEnd): void =>
  void update(db, 'sales_orders', id, { status, close_reason: textOf(reason), closed_at: textOf(on) || stepTime() })

export function refuseCancelled({ number, status }: OrderRow): void {
  if (status === 'cancelled') throw new Error(`Order ${number} was cancelled`)
}
