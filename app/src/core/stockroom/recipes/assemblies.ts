/** Assemblies: recipes for products that are made of other items, and the builds made with them. */
import { type Books, row, rows, value } from '../../ledger/books'
import { itemByCode } from '../items'

interface AssemblyRow {
  id: number
  /** The item that is produced. */
  item_id: number
  /** How many units one build makes, in thousandths. */
  yield_milli: number
  note: string
  /** An item has at most one recipe that is not archived. Archived ones keep their builds. */
  archived_at: string | null
  created_at: string
}

/** A part from stock, or a cost from an expense account. */
export interface Component {
  id: number
  assembly_id: number
  item_id: number | null
  account_id: number | null
  description: string
  /** The quantity for one build, in thousandths. */
  qty_milli: number
  /** The cost for one build, if it comes from an account. */
  cost_cents: number
  sort_order: number
  item_code: string | null
  item_name: string | null
  /** The account that carries the part's stock. */
  inventory_account_id: number | null
  account_code: string | null
  account_name: string | null
}

export interface BuildRow {
  id: number
  assembly_id: number
  built_on: string
  /** How many units were made, in thousandths. */
  qty_milli: number
  cost_cents: number
  location_id: number | null
  lot_id: number | null
  entry_id: number | null
  note: string
  created_at: string
  isTakenApart: 0 | 1
}

export interface AssemblyView extends AssemblyRow {
  item_code: string
  item_name: string
  inventory_account_id: number | null
  cost_method: string
  tracked: 0 | 1
  components: Component[]
  builds: BuildRow[]
}

export function getAssembly(db: Books, id: number): AssemblyView | null {
  const assembly = row<Omit<AssemblyView, 'components' | 'builds'>>(
    db,
    `SELECT a.*, i.code AS item_code, i.name AS item_name, i.inventory_account_id, i.cost_method,
       i.tracked
     FROM assemblies a JOIN items i ON i.id = a.item_id WHERE a.id = ?`,
    id,
  )
  return assembly && { ...assembly, components: componentsOf(db, assembly.id), builds: buildsOf(db, assembly.id) }
}

export function existingAssembly(db: Books, id: number): AssemblyView {
  const assembly = getAssembly(db, id)
  if (!assembly) throw new Error(`No assembly ${id}`)
  return assembly
}

export function checkCounted(code: string, tracked: 0 | 1): void {
  if (!tracked) throw new Error(`${code} is not a tracked item. A thing that is built has to be counted.`)
}

const componentsOf = (db: Books, assemblyId: number): Component[] =>
  rows(
    db,
    `SELECT l.*, i.code AS item_code, i.name AS item_name, i.inventory_account_id, a.code AS account_code,
       a.name AS account_name
     FROM assembly_lines l LEFT JOIN items i ON i.id = l.item_id LEFT JOIN accounts a ON a.id = l.account_id
     WHERE l.assembly_id = ? ORDER BY l.sort_order, l.id`,
    assemblyId,
  )

/** A recipe's builds. One counts as taken apart when a movement of that build has removed its product again. */
const buildsOf = (db: Books, assemblyId: number): BuildRow[] =>
  rows(
    db,
    `SELECT b.*, EXISTS (
       SELECT 1 FROM stock_moves m WHERE m.build_id = b.id AND m.item_id = a.item_id AND m.qty_milli < 0
     ) AS isTakenApart
     FROM builds b JOIN assemblies a ON a.id = b.assembly_id WHERE b.assembly_id = ? ORDER BY b.built_on, b.id`,
    assemblyId,
  )

/** The current recipe of an item; null when it has none. */
export function assemblyFor(db: Books, itemCode: string): AssemblyView | null {
  const item = itemByCode(db, itemCode)
  const id = item ? recipeInForce(db, item.id) : null
  return id === null ? null : getAssembly(db, id)
}

/** The id of an item's current recipe; null when it has none. */
export const recipeInForce = (db: Books, itemId: number): number | null =>
  value(db, 'SELECT id FROM assemblies WHERE item_id = ? AND archived_at IS NULL', itemId)

export interface AssemblyListRow extends Omit<AssemblyRow, 'created_at'> {
  item_code: string
  item_name: string
  /** The number of components, and of builds. */
  components: number
  builds: number
}

/** The recipes by the product's code. Archived ones are left out by default. */
export const listAssemblies = (
  db: Books,
  { includeArchived }: { includeArchived?: boolean | null } = {},
): AssemblyListRow[] =>
  rows(
    db,
    `SELECT a.id, a.item_id, a.yield_milli, a.note, a.archived_at, i.code AS item_code, i.name AS item_name,
       (SELECT COUNT(*) FROM assembly_lines WHERE assembly_id = a.id) AS components,
       (SELECT COUNT(*) FROM builds WHERE assembly_id = a.id) AS builds
     FROM assemblies a JOIN items i ON i.id = a.item_id
     WHERE a.archived_at IS NULL OR ? ORDER BY i.code, a.id`,
    includeArchived ? 1 : 0,
  )
