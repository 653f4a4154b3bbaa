/** Finds the lots that a movement of goods belongs to. */
import { groupedBy } from '../../grouping'
import { type Books, rows } from '../../ledger/books'
import type { StockMove } from '../moves'

/** The part of a movement that belongs to one lot. The quantity is in thousandths. */
export interface PartOfLot {
  lotId: number
  qtyMilli: number
}

/** Makes a function that gives the lots of a movement of this item. Quantities are always positive. */
export function lotsOfMoves(db: Books, itemId: number): (move: StockMove) => PartOfLot[] {
  const parts = groupedBy(
    rows<PartOfLot & { moveId: number }>(
      db,
      `SELECT p.move_id AS moveId, p.lot_id AS lotId, ABS(p.qty_milli) AS qtyMilli
       FROM lots l JOIN move_lots p ON p.lot_id = l.id WHERE l.item_id = ? ORDER BY p.id`,
      itemId,
    ),
    ({ moveId }) => moveId,
  )
  return ({ id, lot_id, qty_milli }) =>
    lot_id === null
      ? (parts.get(id) ?? []).map(({ lotId, qtyMilli }) => ({ lotId, qtyMilli }))
      : [{ lotId: lot_id, qtyMilli: Math.abs(qty_milli) }]
}
