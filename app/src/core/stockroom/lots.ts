/**
 * Lots: the batch number off the box, or the serial number off one unit. What a lot holds is summed from the movements
 * that name it.
 */
import { addDays, today } from '../dates'
import { calendarDayFrom, dayFrom, daysFrom, nameFrom, textOf } from '../input'
import { type Books, insert, row, rows, update, value } from '../ledger/books'
import { sumOf } from '../ledger/money'
import { LAST_DATE } from '../ledger/ranges'
import { existingItem, existingItemById, type ItemRow } from './items'

export interface LotRow {
  id: number
  item_id: number
  code: string
  expiry: string | null
  note: string
  created_at: string
}

export interface LotView extends LotRow {
  item_code: ItemRow['code']
  item_name: ItemRow['name']
}

/** Its quantity and its value stand under the names that rows have, and under those that figures have. */
export interface LotStock extends LotView {
  qty_milli: number
  value_cents: number
  qtyMilli: number
  valueCents: number
}

export interface LotsAsked {
  itemId?: number | null
  withStockOnly?: boolean | null
  /** Keeps those that expire by this day. */
  expiringBefore?: string | null
}

/** By item code. Of an item, what expires first comes first, and what never does last. */
export const listLots = (
  db: Books,
  { itemId, withStockOnly, expiringBefore }: LotsAsked = {},
  asOf = LAST_DATE,
): LotStock[] =>
  rows<Omit<LotStock, 'qtyMilli' | 'valueCents'>>(
    db,
    `SELECT l.*, i.code AS item_code, i.name AS item_name, IFNULL(SUM(m.qty_milli), 0) AS qty_milli,
       IFNULL(SUM(m.value_cents), 0) AS value_cents
     FROM lots l JOIN items i ON i.id = l.item_id LEFT JOIN stock_moves m ON m.lot_id = l.id AND m.moved_on <= @asOf
     WHERE (@itemId IS NULL OR l.item_id = @itemId) AND (@by IS NULL OR l.expiry <= @by)
     GROUP BY l.id HAVING SUM(m.qty_milli) > 0 OR NOT @withStockOnly
     ORDER BY i.code, l.expiry IS NULL, l.expiry, l.code`,
    { itemId: itemId ?? null, by: expiringBefore || null, withStockOnly: withStockOnly ? 1 : 0, asOf },
  ).map((lot) => ({ ...lot, qtyMilli: lot.qty_milli, valueCents: lot.value_cents }))

export interface NewLot {
  itemId: number
  code: string
  expiry?: string | null
  note?: string | null
}

export function createLot(db: Books, lot: NewLot): number {
  const item = existingItemById(db, lot.itemId)
  const code = nameFrom(lot.code, 'A lot needs the number off the box')
  const expiry = lot.expiry == null ? null : dayFrom(lot.expiry, 'An expiry date must be YYYY-MM-DD')
  if (lotByCode(db, item.id, code) !== null) throw new Error(`${item.code} already has a lot ${code}`)
  return insert(db, 'lots', { item_id: item.id, code, expiry, note: textOf(lot.note).trim() })
}

/** The id of an item's lot. Capitals and small letters make two codes. */
export const lotByCode = (db: Books, itemId: number, code: string): number | null =>
  value(db, 'SELECT id FROM lots WHERE item_id = ? AND code = ?', itemId, code)

export function existingLot(db: Books, id: number): LotView {
  const lot = row<LotView>(
    db,
    'SELECT l.*, i.code AS item_code, i.name AS item_name FROM lots l JOIN items i ON i.id = l.item_id WHERE l.id = ?',
    id,
  )
  if (!lot) throw new Error(`No lot ${id}`)
  return lot
}

export interface LotTracking {
  itemCode: string
  tracked?: boolean | null
}

/** Says whether an item's lots are to add up to its stock. That is checked, and keeps nobody from anything. */
export function setLotTracked(db: Books, { itemCode, tracked }: LotTracking): true {
  const item = existingItem(db, itemCode)
  if (tracked && !item.tracked) {
    throw new Error(`${item.code} is not a tracked item. Track its stock before tracking its batches.`)
  }
  update(db, 'items', item.id, { lot_tracked: tracked ? 1 : 0 })
  return true
}

export interface ExpiryAsked {
  /** Today when nobody says. */
  asOf?: string | null
  withinDays?: number | null
}

const NO_DAY = 'A report of expiring lots needs a date, as YYYY-MM-DD'

/** The lots in stock that have expired, and those that soon will. */
export function expiringLots(db: Books, { asOf: asked, withinDays }: ExpiryAsked = {}) {
  const asOf = calendarDayFrom(asked ?? today(), NO_DAY)
  const horizon = addDays(asOf, daysFrom(withinDays ?? 30, NO_DAY))
  if (horizon === null) throw new Error(NO_DAY)
  const lots = listLots(db, { withStockOnly: true, expiringBefore: horizon })
  const isExpired = ({ expiry }: LotRow) => expiry !== null && expiry <= asOf
  return {
    asOf,
    horizon,
    expired: lots.filter(isExpired),
    soon: lots.filter((lot) => !isExpired(lot)),
    valueAtRisk: sumOf(lots, ({ valueCents }) => valueCents),
  }
}
