/** Defines the recipes of assemblies. A recipe that was built stays unchanged, since its builds were costed with it. */
import { counted } from '../../counted'
import { now } from '../../dates'
import { listFrom, nameFrom, priceFrom, quantityFrom, textOf } from '../../input'
import { accountByCode } from '../../ledger/accounts'
import { type Books, change, insert, row, transact, update } from '../../ledger/books'
import { checkLength } from '../../trade/lines'
import { existingItem, type ItemRow, itemByCode } from '../items'
import { assemblyFor, type Component, checkCounted, existingAssembly, recipeInForce } from './assemblies'

/** A component is either an item or an expense account. */
export interface ComponentInput {
  itemCode?: string | null
  accountCode?: string | null
  /** The quantity for one build, in thousandths; 1000 by default. */
  qty?: number | null
  /** By default the name of the item or account. */
  description?: string | null
  /** For an account: the cost of each build, in cents. */
  cost?: number | null
}

export interface NewAssembly {
  itemCode: string
  components: ComponentInput[]
  yieldQty?: number | null
  note?: string | null
}

/** An item's current recipe in the form that `defineAssembly` takes; empty when there is none. */
export function recipeAsGiven(db: Books, itemCode: string): Partial<NewAssembly> {
  const recipe = assemblyFor(db, itemCode)
  if (!recipe) return {}
  return {
    yieldQty: recipe.yield_milli,
    note: recipe.note,
    components: recipe.components.map((part) => ({
      itemCode: part.item_code,
      accountCode: part.account_code,
      description: part.description,
      qty: part.qty_milli,
      cost: part.cost_cents,
    })),
  }
}

/** Defines an item's recipe, and returns its id. A recipe that was never built is overwritten. */
export function defineAssembly(db: Books, assembly: NewAssembly): number {
  const item = existingItem(db, assembly.itemCode)
  checkCounted(item.code, item.tracked)
  const given = listFrom(assembly.components, 'An assembly needs at least one component')
  const recipe = {
    yield_milli: quantityFrom(assembly.yieldQty ?? 1000, 'The yield has to be a positive whole number of thousandths'),
    note: textOf(assembly.note).trim(),
  }
  const components = given.map((component, at) => readComponent(db, item, component ?? {}, `Component ${at + 1}`))
  checkLength(components, 'recipe')

  return transact(db, () => {
    const replaced = replaceable(db, item)
    if (replaced !== null) {
      change(db, 'DELETE FROM assembly_lines WHERE assembly_id = ?', replaced)
      update(db, 'assemblies', replaced, { ...recipe, archived_at: null })
    }
    const id = replaced ?? insert(db, 'assemblies', { item_id: item.id, ...recipe })
    for (const [place, component] of components.entries()) {
      insert(db, 'assembly_lines', { assembly_id: id, ...component, sort_order: place })
    }
    return id
  })
}

type CheckedComponent = Pick<Component, 'item_id' | 'account_id' | 'description' | 'qty_milli' | 'cost_cents'>

function readComponent(db: Books, product: ItemRow, component: ComponentInput, name: string): CheckedComponent {
  const qty_milli = quantityFrom(
    component.qty ?? 1000,
    `${name}: quantity must be a positive whole number of thousandths`,
  )
  if (component.itemCode) return { ...partOf(db, product, component, name), qty_milli }
  if (component.accountCode) return { ...costOf(db, component, name), qty_milli }
  throw new Error(`${name}: name an item or an account`)
}

function partOf(db: Books, product: ItemRow, { itemCode, description }: ComponentInput, name: string) {
  const part = itemByCode(db, textOf(itemCode))
  if (!part) throw new Error(`${name}: no item ${itemCode}`)
  if (!part.tracked) throw new Error(`${name}: ${part.code} is not tracked, so it has no cost to take`)
  if (part.id === product.id) throw new Error(`${part.code} cannot be a component of itself`)
  if (recipeInForce(db, part.id) !== null) {
    throw new Error(
      `${part.code} is itself an assembly. Build it first and this recipe will take the finished ones off the shelf, because a recipe that builds its own components has no end to it.`,
    )
  }
  return { item_id: part.id, account_id: null, description: textOf(description).trim() || part.name, cost_cents: 0 }
}

function costOf(db: Books, { accountCode, description, cost }: ComponentInput, name: string) {
  const account = accountByCode(db, textOf(accountCode))
  if (!account) throw new Error(`${name}: no account numbered ${accountCode}`)
  if (account.type !== 'expense') {
    throw new Error(
      `${name}: ${account.code} is ${account.type}. A cost that goes into a product is an expense account.`,
    )
  }
  return {
    item_id: null,
    account_id: account.id,
    cost_cents: priceFrom(cost ?? 0, `${name}: the cost must be whole cents`),
    description: nameFrom(description ?? account.name, `${name}: needs a description`),
  }
}

/**
 * The recipe that a new definition may overwrite: the current one, or an archived one that was never built. Null when
 * there is none.
 */
function replaceable(db: Books, { id, code }: ItemRow): number | null {
  const found = row<{ id: number; builds: number }>(
    db,
    `SELECT id, (SELECT COUNT(*) FROM builds WHERE assembly_id = a.id) AS builds FROM assemblies a
     WHERE item_id = ? AND (archived_at IS NULL OR builds = 0) ORDER BY archived_at IS NOT NULL, id LIMIT 1`,
    id,
  )
  if (found?.builds) {
    throw new Error(
      `${code} has been built ${counted(found.builds, 'time')} on this recipe. Archive it and define a new one rather than changing what those builds cost.`,
    )
  }
  return found?.id ?? null
}

/** Archives a recipe. Its builds can still be taken apart. */
export function archiveAssembly(db: Books, { assemblyId }: { assemblyId: number }): true {
  update(db, 'assemblies', existingAssembly(db, assemblyId).id, { archived_at: now() })
  return true
}
