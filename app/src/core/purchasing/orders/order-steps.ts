/** The steps of a purchase order: sending, closing and cancelling it. */
import { today } from '../../dates'
import { dayFrom, textFrom } from '../../input'
import { type Books, update } from '../../ledger/books'
import { existingPurchaseOrder, type PurchaseOrderView } from './purchase-orders'

interface OrderStep {
  poId: number
  reason?: string | null
  /** The day on which it happened; today if left out. */
  on?: string | null
}

const dayOf = ({ on }: OrderStep): string => dayFrom(on ?? today(), 'The day must be a date, as YYYY-MM-DD')

/** Marks an order as sent. Sent again, it keeps its first date. */
export function sendPurchaseOrder(db: Books, step: Omit<OrderStep, 'reason'>): PurchaseOrderView {
  const order = existingPurchaseOrder(db, step.poId)
  refuseCancelled(order)
  update(db, 'purchase_orders', order.id, { status: 'sent', sent_at: order.sent_at ?? dayOf(step) })
  return existingPurchaseOrder(db, order.id)
}

/** Closes an order, however much of it has arrived. */
export function closePurchaseOrder(db: Books, step: OrderStep): PurchaseOrderView {
  const { id, number, status } = existingPurchaseOrder(db, step.poId)
  if (status === 'closed') throw new Error(`${number} is already closed.`)
  return end(db, id, 'closed', textFrom(step.reason, 'Say why this order is being closed.'), dayOf(step))
}

/** Cancels an order. One that has a bill, even a draft, cannot be cancelled. */
export function cancelPurchaseOrder(db: Books, { poId, reason }: Omit<OrderStep, 'on'>): PurchaseOrderView {
  const { id, number, bills } = existingPurchaseOrder(db, poId)
  if (bills.some(({ status }) => status !== 'void')) {
    throw new Error(`${number} has already been billed. Close it instead, which keeps the record.`)
  }
  return end(db, id, 'cancelled', textFrom(reason, 'Say why this order is being cancelled.'), today())
}

function end(db: Books, id: number, status: 'closed' | 'cancelled', reason: string, day: string): PurchaseOrderView {
  update(db, 'purchase_orders', id, { status, close_reason: reason.trim(), closed_at: day })
  return existingPurchaseOrder(db, id)
}

export function refuseCancelled({ number, status }: PurchaseOrderView): void {
  if (status === 'cancelled') throw new Error(`${number} was cancelled.`)
}
