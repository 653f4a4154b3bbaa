/** The rates at which hours are billed to customers. What workers are paid has nothing to do with them. */
import { priceFrom } from '../../input'
import { type Books, update, value } from '../../ledger/books'
import { existingWorker } from '../workers'

interface BillingRate {
  /** Cents for an hour. */
  rate: number
  from: 'given' | 'item' | 'worker' | 'none'
}

export const BAD_RATE = 'A billing rate has to be whole cents, zero or more'

/**
 * The billing rate of an hour: the one given, else the price of the item that it is charged as, else the worker's own.
 */
export function rateFor(
  db: Books,
  { workerId, itemId, rate }: { workerId: number; itemId?: number | null; rate?: number | null },
): BillingRate {
  if (rate != null) return { rate: priceFrom(rate, BAD_RATE), from: 'given' }
  const price = value<number>(db, 'SELECT unit_price_cents FROM items WHERE id = ?', itemId ?? null)
  if (price) return { rate: price, from: 'item' }
  const own = value<number>(db, 'SELECT bill_rate_cents FROM workers WHERE id = ?', workerId)
  return own ? { rate: own, from: 'worker' } : { rate: 0, from: 'none' }
}

/** Sets a worker's billing rate. Hours that were logged before keep theirs. */
export function setBillRate(db: Books, { workerId, rate }: { workerId: number; rate: number }): true {
  const worker = existingWorker(db, workerId)
  update(db, 'workers', worker.id, { bill_rate_cents: priceFrom(rate, BAD_RATE) })
  return true
}
