/** Assemblies: what one product is made of, and how often it was made so. */
import { type Books, row, rows, value } from '../ledger/books'
import { itemByCode } from './items'

export interface AssemblyRow {
  id: number
  /** The product. */
  item_id: number
  /** How many of it one build makes, in thousandths. */
  yield_milli: number
  note: string
  /** Of a product's recipes at most one is in force: the others are archived, and keep their builds. */
  archived_at: string | null
  created_at: string
}

/** A part off the shelf, or a cost from an expense account. */
export interface Component {
  id: number
  assembly_id: number
  item_id: number | null
  account_id: number | null
  description: string
  /** What one build takes, in thousandths. */
  qty_milli: number
  /** What that costs, where it comes from an account. */
  cost_cents: number
  sort_order: number
  item_code: string | null
  item_name: string | null
  /** The account that the part's value sits in. */
  inventory_account_id: number | null
  account_code: string | null
  account_name: string | null
}

export interface BuildRow {
  id: number
  assembly_id: number
  built_on: string
  /** How many were made, in thousandths. */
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

/** A build has been taken apart once some of its product left again on its account. */
const buildsOf = (db: Books, assemblyId: number): BuildRow[] =>
  rows(
    db,
    `SELECT b.*, EXISTS (
       SELECT 1 FROM stock_moves m WHERE m.build_id = b.id AND m.item_id = a.item_id AND m.qty_milli < 0
     ) AS isTakenApart
     FROM builds b JOIN assemblies a ON a.id = b.assembly_id WHERE b.assembly_id = ? ORDER BY b.built_on, b.id`,
    assemblyId,
  )

/** The recipe in force for an item, or null. */
export function assemblyFor(db: Books, itemCode: string): AssemblyView | null {
  const item = itemByCode(db, itemCode)
  const id = item ? recipeInForce(db, item.id) : null
  return id === null ? null : getAssembly(db, id)
}

/** The id of an item's recipe, or null. */
export const recipeInForce = (db: Books, itemId: number): number | null =>
  value(db, 'SELECT id FROM assemblies WHERE item_id = ? AND archived_at IS NULL', itemId)

export interface AssemblyListRow extends Omit<AssemblyRow, 'created_at'> {
  item_code: string
  item_name: string
  /** How many components it has, and how many builds. */
  components: number
  builds: number
}

/** By the product's code, without the archived ones unless they are asked for. */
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
