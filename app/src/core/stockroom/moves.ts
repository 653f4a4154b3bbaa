/**
 * The stock ledger: every movement of goods, in and out. What moved is never changed, and what comes back is a new
 * movement; only where it stood and which lot it was can be said later.
 */
import { type Books, change, insert, rows } from '../ledger/books'

export const KINDS = ['open', 'receipt', 'sale', 'adjust', 'return'] as const

/** Thousandths and cents, positive coming in and negative going out. */
export interface StockMove {
  id: number
  item_id: number
  moved_on: string
  kind: (typeof KINDS)[number]
  qty_milli: number
  value_cents: number
  bill_id: number | null
  invoice_id: number | null
  /** The entry that carried the value. */
  entry_id: number | null
  note: string
  created_at: string
  /** Where it happened; null at the default location. */
  location_id: number | null
  /** The one lot that it was of. What was of several names none here, and each in `move_lots`. */
  lot_id: number | null
  /** The build that it was made in, or taken apart from. */
  build_id: number | null
}

type Origin = 'bill_id' | 'invoice_id' | 'build_id' | 'location_id' | 'lot_id'

/** It names what moved the goods, and where they stand, as far as anybody knows. */
export type NewMove = Omit<StockMove, 'id' | 'created_at' | Origin> & Partial<Pick<StockMove, Origin>>

export const recordMove = (db: Books, move: NewMove): number => insert(db, 'stock_moves', move)

export interface Returned {
  date: string
  entryId?: number | null
}

/** Undoes what a voided document moved, at the value that it moved at, whatever has happened since. */
export function returnGoods(db: Books, document: 'invoice' | 'bill', id: number, { date, entryId }: Returned) {
  const moved = rows<StockMove>(
    db,
    `SELECT * FROM stock_moves WHERE ${document}_id = ? AND kind = ? ORDER BY id`,
    id,
    document === 'invoice' ? 'sale' : 'receipt',
  )
  const undone = { moved_on: date, kind: 'return', entry_id: entryId ?? null, note: `${document} voided` } as const
  for (const move of moved) moveBack(db, move, undone)
  return { moves: moved.length }
}

/** Records the opposite of a movement: the goods go back to the place that they left, and into their lots. */
export function moveBack(
  db: Books,
  { id, created_at, ...move }: StockMove,
  undone: Pick<StockMove, 'moved_on' | 'kind' | 'entry_id' | 'note'>,
): void {
  const backId = recordMove(db, { ...move, ...undone, qty_milli: -move.qty_milli, value_cents: 0 - move.value_cents })
  change(
    db,
    `INSERT INTO move_lots (move_id, lot_id, qty_milli)
     SELECT ?, lot_id, -qty_milli FROM move_lots WHERE move_id = ? ORDER BY id`,
    backId,
    id,
  )
}

/**
 * Whether a movement `m` is half of a transfer, in SQL. Goods that only change their place leave as one movement and
 * arrive as the next, and carry no other mark: their notes, places and lots can be anything.
 */
export const IS_TRANSFER = `(m.kind = 'adjust' AND EXISTS (
  SELECT 1 FROM stock_moves o WHERE o.id = m.id + IIF(m.qty_milli < 0, 1, -1)
    AND (o.kind, o.item_id, o.moved_on, o.qty_milli, o.value_cents)
      = (m.kind, m.item_id, m.moved_on, -m.qty_milli, -m.value_cents)
    AND m.location_id IS NOT NULL AND o.location_id IS NOT NULL
    AND COALESCE(m.entry_id, m.build_id, m.bill_id, m.invoice_id) IS NULL
    AND COALESCE(o.entry_id, o.build_id, o.bill_id, o.invoice_id) IS NULL))`
