/** Lets several lines take goods from the stock in turn, so that each finds what the lines before it have left. */
import type { Books } from '../ledger/books'
import { type FifoLayer, fifoLayers } from './fifo'
import { getItemStock, type ItemStock } from './stock'

export interface Shelf {
  /** The item with its remaining stock. Callers reduce it as they take goods. */
  item: ItemStock
  /** The FIFO layers; null for an item that is costed at the average. */
  layers: FifoLayer[] | null
}

/**
 * Makes a function that gives the shelf of an item at a date, always the same object; null when there is no such item.
 */
export function shelvesAt(db: Books, asOf?: string | null): (itemId: number) => Shelf | null {
  const shelves = new Map<number, Shelf | null>()
  return (itemId) => {
    const shelf = shelves.get(itemId) ?? shelfOf(db, itemId, asOf)
    shelves.set(itemId, shelf)
    return shelf
  }
}

function shelfOf(db: Books, itemId: number, asOf?: string | null): Shelf | null {
  const item = getItemStock(db, itemId, asOf)
  return item && { item, layers: item.cost_method === 'fifo' ? fifoLayers(db, itemId, asOf).layers : null }
}
