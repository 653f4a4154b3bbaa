/** The things that a business sells, and those of them whose stock is counted. */
import { textOf } from '../input'
import { type Books, row } from '../ledger/books'

export interface ItemRow {
  id: number
  /** What lines name it by. */
  code: string
  name: string
  description: string
  unit_price_cents: number
  revenue_account_id: number
  taxable: 0 | 1
  archived_at: string | null
  created_at: string
  /** 1 when its stock is counted; it then has both accounts. */
  tracked: 0 | 1
  inventory_account_id: number | null
  cogs_account_id: number | null
  cost_method: string
  /** 1 when its lots are to add up to its stock. */
  lot_tracked: 0 | 1
  /** What the shelf is counted in, and what the supplier sells it in; empty when nobody has named them. */
  base_unit: string
  purchase_unit: string
  /** How many of the one are in the other, in thousandths. */
  per_purchase_milli: number
}

export const itemByCode = (db: Books, code: string): ItemRow | null =>
  row(db, 'SELECT * FROM items WHERE code = ?', textOf(code))

export function existingItem(db: Books, code: string): ItemRow {
  const item = itemByCode(db, code)
  if (!item) throw new Error(`No item ${code}`)
  return item
}

/** The same by the id that other records keep. */
export function existingItemById(db: Books, id: number): ItemRow {
  const item = row<ItemRow>(db, 'SELECT * FROM items WHERE id = ?', id)
  if (!item) throw new Error(`No item ${id}`)
  return item
}
