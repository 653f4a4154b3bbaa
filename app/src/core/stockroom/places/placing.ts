/**
 * Transfers goods between locations, and sets the location and lots of earlier movements. The total value of the stock
 * never changes.
 */
import { dayFrom, listFrom, quantityFrom, textOf } from '../../input'
import { type Books, change, insert, row, transact, update } from '../../ledger/books'
import { shareHalfUp, sumOf, unitsOf } from '../../ledger/money'
import { firstOpenDay } from '../../ledger/open-period'
import { existingItemById } from '../items'
import { recordMove, type StockMove } from '../moves'
import { locationStock } from './holdings'
import { existingLocation, type LocationRow, locationById } from './locations'
import { existingLot } from './lots'
import { lotsOfMoves, type PartOfLot } from './move-lots'

export interface Transfer {
  itemId: number
  fromLocationId: number
  toLocationId: number
  qtyMilli: number
  date: string
  note?: string | null
  lotId?: number | null
}

/** Moves goods from one location to another, with their share of the value there. */
export function transferStock(db: Books, transfer: Transfer) {
  const date = dayFrom(transfer.date, 'A transfer needs a date, as YYYY-MM-DD')
  const qtyMilli = quantityFrom(transfer.qtyMilli, 'A transfer has to be a positive whole number of thousandths')
  if (String(transfer.fromLocationId) === String(transfer.toLocationId)) {
    throw new Error('A transfer has to go somewhere else')
  }
  const item = existingItemById(db, transfer.itemId)
  if (!item.tracked) throw new Error(`${item.code} is not a tracked item, so there is nothing to move`)
  const from = endOf(db, transfer.fromLocationId, 'from')
  const to = endOf(db, transfer.toLocationId, 'to')
  if (to.archived_at) throw new Error(`${to.code} is archived; nothing can be moved into it`)
  const lotId = transfer.lotId == null ? null : lotOf(db, transfer.lotId, item.id)

  const [held] = locationStock(db, { itemId: item.id, locationId: from.id })
  if (!held || held.qtyMilli < qtyMilli) {
    throw new Error(
      `${from.code} holds ${unitsOf(held?.qtyMilli ?? 0)} of ${item.code}, not ${unitsOf(qtyMilli)}. A transfer cannot take what is not there.`,
    )
  }
  const valueCents = shareHalfUp(held.valueCents, qtyMilli, held.qtyMilli)

  const note = textOf(transfer.note)
  // What a closed day held stays as it was, so a transfer with such a date counts from the first open day on.
  const moved_on = firstOpenDay(db, date)
  const move = { item_id: item.id, moved_on, kind: 'adjust', entry_id: null, lot_id: lotId, is_transfer: 1 } as const
  const out = { qty_milli: -qtyMilli, value_cents: 0 - valueCents, location_id: from.id }
  const into = { qty_milli: qtyMilli, value_cents: valueCents, location_id: to.id }

  return transact(db, () => {
    const outMoveId = recordMove(db, { ...move, ...out, note: note || 'transfer out' })
    const inMoveId = recordMove(db, { ...move, ...into, note: note || 'transfer in' })
    return { outMoveId, inMoveId, qtyMilli, valueCents, posted: false as const }
  })
}

function endOf(db: Books, id: number, direction: 'from' | 'to'): LocationRow {
  const location = locationById(db, id)
  if (!location) throw new Error(`No location ${id} to transfer ${direction}`)
  return location
}

interface Placing {
  moveId: number
  locationId?: number | null
  /** The lot, if all of the goods belong to one. */
  lotId?: number | null
  /** The lots with their quantities. If given, `lotId` is ignored. An empty list removes all lots. */
  lots?: PartOfLot[] | null
}

/** The location and lots of a movement, in the form that `placeMove` takes. */
export function placeOf(db: Books, moveId: number): Omit<Placing, 'moveId'> {
  const move = existingMove(db, moveId)
  return { locationId: move.location_id, lots: lotsOfMoves(db, move.item_id)(move) }
}

function existingMove(db: Books, moveId: number): StockMove {
  const move = row<StockMove>(db, 'SELECT * FROM stock_moves WHERE id = ?', moveId)
  if (!move) throw new Error(`No stock movement ${moveId}`)
  return move
}

/** Sets the location or the lots of a movement. What is not given stays as it is. */
export function placeMove(db: Books, { moveId, locationId, lotId, lots }: Placing): true {
  const move = existingMove(db, moveId)
  const whole = lotId == null ? null : [{ lotId, qtyMilli: Math.abs(move.qty_milli) }]
  const parts = lots == null ? whole : listFrom(lots, 'The lots of a movement are a list', 0)
  return transact(db, () => {
    if (locationId != null) update(db, 'stock_moves', move.id, { location_id: existingLocation(db, locationId).id })
    if (parts) nameLots(db, move, parts)
    return true
  })
}

/** Sets the lots of a movement. They may cover only part of it, but not more than was moved. */
function nameLots(db: Books, { id, item_id, qty_milli }: StockMove, given: PartOfLot[]): void {
  const parts = given.map(({ lotId, qtyMilli }) => ({
    lotId: lotOf(db, lotId, item_id),
    qtyMilli: quantityFrom(qtyMilli, 'How much was of a lot has to be a positive whole number of thousandths'),
  }))
  const moved = Math.abs(qty_milli)
  const named = sumOf(parts, ({ qtyMilli }) => qtyMilli)
  if (named > moved) {
    throw new Error(
      `These lots come to ${unitsOf(named)}, and only ${unitsOf(moved)} moved. Take some off one of them.`,
    )
  }
  const [only] = parts
  const isWhole = parts.length === 1 && only?.qtyMilli === moved
  change(db, 'DELETE FROM move_lots WHERE move_id = ?', id)
  update(db, 'stock_moves', id, { lot_id: isWhole ? only.lotId : null })
  if (isWhole) return
  for (const { lotId, qtyMilli } of parts) {
    insert(db, 'move_lots', { move_id: id, lot_id: lotId, qty_milli: qtyMilli * Math.sign(qty_milli) })
  }
}

/** The id of a lot. Fails when it belongs to another item. */
function lotOf(db: Books, lotId: number, itemId: number): number {
  const lot = existingLot(db, lotId)
  if (lot.item_id !== itemId) throw new Error('That lot belongs to a different item')
  return lot.id
}
