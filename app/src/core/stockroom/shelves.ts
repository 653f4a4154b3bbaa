/** Stock as several lines draw on it in turn: each line finds what those before it have left. */
import type { Books } from '../ledger/books'
import { type FifoLayer, fifoLayers } from './fifo'
import { getItemStock, type ItemStock } from './stock'

export interface Shelf {
  /** What it holds follows the lines that draw on it at the average. */
  item: ItemStock
  /** Null for an item at the average. */
  layers: FifoLayer[] | null
}

/** Gives each item's shelf at a date, the same one however often it is asked for; null when there is no such item. */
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
