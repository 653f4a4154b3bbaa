/** The stock ledger: every movement of goods, in and out. A movement is never changed; what comes back is a new one. */
import { type Books, change, insert, rows } from '../ledger/books'
import { endsOf, type Period } from '../ledger/ranges'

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
}

/** An item's movements in the order of time. */
export const movesOf = (db: Books, itemId: number, period: Period): StockMove[] =>
  rows(
    db,
    'SELECT * FROM stock_moves WHERE item_id = ? AND moved_on BETWEEN ? AND ? ORDER BY moved_on, id',
    itemId,
    ...endsOf(period),
  )

/** It names the document that moved the goods, if there is one. */
export type NewMove = Omit<StockMove, 'id' | 'bill_id' | 'invoice_id' | 'created_at'> &
  Partial<Pick<StockMove, 'bill_id' | 'invoice_id'>>

export const recordMove = (db: Books, move: NewMove): number => insert(db, 'stock_moves', move)

export interface Returned {
  date: string
  entryId?: number | null
}

/** Undoes what a voided document moved, at the value that it moved at, whatever has happened since. */
export function returnGoods(db: Books, document: 'invoice' | 'bill', id: number, { date, entryId }: Returned) {
  const moves = change(
    db,
    `INSERT INTO stock_moves (item_id, moved_on, kind, qty_milli, value_cents, bill_id, invoice_id, entry_id, note)
     SELECT item_id, ?, 'return', -qty_milli, -value_cents, bill_id, invoice_id, ?, ?
     FROM stock_moves WHERE ${document}_id = ? AND kind = ? ORDER BY id`,
    date,
    entryId ?? null,
    `${document} voided`,
    id,
    document === 'invoice' ? 'sale' : 'receipt',
  )
  return { moves }
}
