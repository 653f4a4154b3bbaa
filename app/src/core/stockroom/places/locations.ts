/**
 * The places where stock is kept, such as a yard, a van or a shop. Goods without a location count at the default one.
 */
import { now } from '../../dates'
import { nameFrom, textOf } from '../../input'
import { type Books, change, insert, row, rows, type Steps, transact, update, value } from '../../ledger/books'
import { unitsOf } from '../../ledger/money'

export interface LocationRow {
  id: number
  /** The short code that people use for the location. */
  code: string
  name: string
  address: string
  is_default: 0 | 1
  archived_at: string | null
  created_at: string
}

export interface NewLocation {
  code: string
  name: string
  address?: string | null
  isDefault?: boolean | null
}

/** The locations by code. Archived ones are left out by default. */
export const listLocations = (
  db: Books,
  { includeArchived }: { includeArchived?: boolean | null } = {},
): LocationRow[] =>
  rows(db, 'SELECT * FROM locations WHERE archived_at IS NULL OR ? ORDER BY code', includeArchived ? 1 : 0)

/** The default location; null when there are no locations. */
export const defaultLocation = (db: Books): LocationRow | null =>
  row(db, 'SELECT * FROM locations WHERE is_default OR archived_at IS NULL ORDER BY is_default DESC, id LIMIT 1')

export const locationById = (db: Books, id: number): LocationRow | null =>
  row(db, 'SELECT * FROM locations WHERE id = ?', id)

export function existingLocation(db: Books, id: number): LocationRow {
  const location = locationById(db, id)
  if (!location) throw new Error(`No location ${id}`)
  return location
}

/** Reads a new location, or says why there can be none like it. */
export function readLocation(db: Books, location: NewLocation): Pick<LocationRow, 'code' | 'name' | 'address'> {
  const code = nameFrom(location.code, 'A location needs a short code. It is what goes on a transfer').toUpperCase()
  if (!/^[A-Z0-9][A-Z0-9 ._-]*$/.test(code)) {
    throw new Error('A location code can only be letters, numbers, spaces, dots, dashes and underscores')
  }
  const name = nameFrom(location.name, 'A location needs a name')
  const address = textOf(location.address).trim()
  if (value(db, 'SELECT 1 FROM locations WHERE code = ?', code) !== null) {
    throw new Error(`There is already a location coded ${code}`)
  }
  return { code, name, address }
}

/** Creates a location, and returns its id. The first one always becomes the default. */
export const createLocation = (db: Books, location: NewLocation): number =>
  transact(db, () => {
    const before = defaultLocation(db)
    const id = insert(db, 'locations', readLocation(db, location))
    if (location.isDefault || !before) makeDefault(db, id, before)
    return id
  })

export interface ByLocationId {
  locationId: number
}

/** The location that is to become the default, or why it cannot. */
export function nextDefault(db: Books, { locationId }: ByLocationId): LocationRow {
  const location = existingLocation(db, locationId)
  if (location.archived_at) throw new Error(`${location.code} is archived and cannot be the default`)
  return location
}

export function setDefaultLocation(db: Books, asked: ByLocationId): true {
  const { id } = nextDefault(db, asked)
  transact(db, () => makeDefault(db, id, defaultLocation(db)))
  return true
}

/**
 * Makes a location the default. Goods without a location move along with it, unless the old default holds placed goods
 * already: then they are placed there for good.
 */
function makeDefault(db: Books, id: number, before: LocationRow | null): void {
  if (before?.id === id) return
  if (before && holdsPlaced(db, before)) {
    change(db, 'UPDATE stock_moves SET location_id = ? WHERE location_id IS NULL', before.id)
  }
  change(db, 'UPDATE locations SET is_default = (id = ?)', id)
}

const holdsPlaced = (db: Books, { id }: LocationRow): boolean =>
  value(db, 'SELECT 1 FROM stock_moves WHERE location_id = ? LIMIT 1', id) !== null

const PLACED_IN_A_STEP = 500

/**
 * Places the goods that will stay at the default location when another becomes the default. They count there already,
 * so it may be done ahead: in old books there are many.
 */
export function* placeAhead(db: Books, { locationId }: Partial<ByLocationId> = {}): Steps<void> {
  const usual = defaultLocation(db)
  if (!usual || usual.id === locationId || !holdsPlaced(db, usual)) return
  const last = value<number>(db, 'SELECT MAX(id) FROM stock_moves') ?? 0
  for (let from = 0; from < last; from += PLACED_IN_A_STEP) {
    // Somebody may have made another location the default meanwhile.
    if (defaultLocation(db)?.id !== usual.id) return
    const to = from + PLACED_IN_A_STEP
    change(
      db,
      'UPDATE stock_moves SET location_id = ? WHERE location_id IS NULL AND id > ? AND id <= ?',
      usual.id,
      from,
      to,
    )
    yield
  }
}

/** Archives a location, which must be empty. */
export function archiveLocation(db: Books, { locationId }: ByLocationId): true {
  const { id, code, is_default } = existingLocation(db, locationId)
  if (is_default) throw new Error(`${code} is the default location. Make another one the default first.`)
  const held = row<{ item: string; qtyMilli: number }>(
    db,
    `SELECT i.code AS item, SUM(m.qty_milli) AS qtyMilli
     FROM stock_moves m JOIN items i ON i.id = m.item_id
     WHERE m.location_id = ? GROUP BY i.id HAVING qtyMilli <> 0 ORDER BY i.code LIMIT 1`,
    id,
  )
  if (held) {
    throw new Error(
      `${code} still holds ${unitsOf(held.qtyMilli)} of ${held.item}. Transfer it out before archiving the location.`,
    )
  }
  update(db, 'locations', id, { archived_at: now() })
  return true
}
