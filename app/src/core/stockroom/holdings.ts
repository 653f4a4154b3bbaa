/** The stock at each location, summed from the movements on every call. */
import { compareText } from '../collation'
import { type Books, rows } from '../ledger/books'
import { LAST_DATE } from '../ledger/ranges'
import type { ItemRow } from './items'
import { defaultLocation, type LocationRow } from './locations'

export interface LocationHolding {
  itemId: number
  code: ItemRow['code']
  name: ItemRow['name']
  /** Null when the company has no locations. */
  locationId: number | null
  locationCode: LocationRow['code'] | null
  locationName: LocationRow['name'] | null
  qtyMilli: number
  valueCents: number
  /** Whether some of it was never placed, and so counts at the default location. */
  assumed: boolean
}

export interface HoldingsAsked {
  itemId?: number | null
  locationId?: number | null
}

/** The stock of every tracked item at each location, sorted by the codes of the items and locations. */
export const locationStock = (db: Books, { itemId, locationId }: HoldingsAsked = {}, asOf = LAST_DATE) =>
  rows<Omit<LocationHolding, 'assumed'> & { assumedMilli: number }>(
    db,
    // Sums first in the order of the index, which is fast, and only then adds unplaced goods to the default location.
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
