/** What stands where: summed from the movements on every call. What it is worth is known for the company as a whole. */
import { compareText } from '../collation'
import { type Books, rows } from '../ledger/books'
import { LAST_DATE } from '../ledger/ranges'
import type { ItemRow } from './items'
import { defaultLocation, type LocationRow } from './locations'

export interface LocationHolding {
  itemId: number
  code: ItemRow['code']
  name: ItemRow['name']
  /** Null while the company has no location at all. */
  locationId: number | null
  locationCode: LocationRow['code'] | null
  locationName: LocationRow['name'] | null
  qtyMilli: number
  valueCents: number
  /** Whether some of it only counts here because nobody has placed it. */
  assumed: boolean
}

export interface HoldingsAsked {
  itemId?: number | null
  locationId?: number | null
}

/** Every tracked item's stock by location, by item code and then by location code. */
export const locationStock = (db: Books, { itemId, locationId }: HoldingsAsked = {}, asOf = LAST_DATE) =>
  rows<Omit<LocationHolding, 'assumed'> & { assumedMilli: number }>(
    db,
    // Summed in the order of the index first, and only then put to the default.
    `WITH placed AS (
       SELECT item_id, location_id, SUM(qty_milli) AS qty, SUM(value_cents) AS worth FROM stock_moves
       WHERE item_id BETWEEN @first AND @last AND moved_on <= @asOf GROUP BY item_id, location_id)
     SELECT i.id AS itemId, i.code, i.name, IFNULL(location_id, @usual) AS locationId, l.code AS locationCode,
       l.name AS locationName, SUM(qty) AS qtyMilli, SUM(worth) AS valueCents,
       SUM(qty) FILTER (WHERE location_id IS NULL) AS assumedMilli
     FROM placed p JOIN items i ON i.id = p.item_id LEFT JOIN locations l ON l.id = IFNULL(location_id, @usual)
     WHERE i.tracked = 1 AND (@locationId IS NULL OR IFNULL(location_id, @usual) = @locationId)
     GROUP BY i.id, IFNULL(location_id, @usual) HAVING qtyMilli <> 0 OR valueCents <> 0`,
    {
      first: itemId ?? 0,
      last: itemId ?? Number.MAX_SAFE_INTEGER,
      locationId: locationId ?? null,
      usual: defaultLocation(db)?.id ?? null,
      asOf,
    },
  )
    .map(({ assumedMilli, ...holding }): LocationHolding => ({ ...holding, assumed: Boolean(assumedMilli) }))
    .sort(
      (one, other) =>
        compareText(one.code, other.code) || compareText(one.locationCode ?? '', other.locationCode ?? ''),
    )
