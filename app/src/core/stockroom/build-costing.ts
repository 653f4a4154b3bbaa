/** Works out which parts a number of builds would need, and what they would cost. Nothing is changed. */
import { quantityFrom, wholeFrom } from '../input'
import type { Books } from '../ledger/books'
import { shareHalfUp, sumOf } from '../ledger/money'
import { type Component, existingAssembly } from './assemblies'
import { drawLayers } from './fifo'
import { type Shelf, shelvesAt, sourcesOn, takenSince } from './shelves'

export interface CostingAsked {
  assemblyId: number
  builds?: number | null
  /** The date for the stock; by default all movements count. */
  asOf?: string | null
}

/** All quantities are in thousandths. */
export interface BuildPart {
  kind: 'item' | 'account'
  itemId?: number
  accountId?: number
  /** The code of the item or account. */
  code: string
  description: string
  needMilli: number
  /** The quantity on hand after the parts before it were taken; null for a cost from an account. */
  haveMilli: number | null
  costCents: number
}

export interface Shortage {
  code: string
  needMilli: number
  haveMilli: number
  shortMilli: number
}

export interface BuildCosting {
  assemblyId: number
  builds: number
  madeMilli: number
  costCents: number
  /** The cost of one finished unit. */
  unitCostCents: number
  canBuild: boolean
  /** In the recipe's order. */
  parts: BuildPart[]
  short: Shortage[]
  /** Sentences about parts that were there on that day, but have gone out since. */
  warnings: string[]
}

export function assemblyCost(db: Books, { assemblyId, builds: asked, asOf }: CostingAsked): BuildCosting {
  const { id, yield_milli, components } = existingAssembly(db, assemblyId)
  const refusal = 'A build count has to be a whole number, one or more'
  const builds = wholeFrom(asked ?? 1, refusal, 1)
  const madeMilli = quantityFrom(yield_milli * builds, refusal)

  const needs = components.map((part) => ({ itemId: part.item_id, qtyMilli: part.qty_milli * builds }))
  const [shelfOf, sourceOf] = [shelvesAt(db, asOf), sourcesOn(db, needs, asOf)]
  const warnings: string[] = []
  const parts = components.map((component) => {
    const shelf = component.item_id === null ? null : shelfOf(component.item_id)
    if (!shelf) return takeCost(component, builds)
    const source = sourceOf(shelf.item.id)
    const gone = source && takenSince(source, component.qty_milli * builds, 'built in')
    if (gone) warnings.push(gone)
    return takePart(shelf, source?.goneSince ? source : shelf, component, builds)
  })
  const short = parts.flatMap(({ code, needMilli, haveMilli }): Shortage[] =>
    haveMilli === null || haveMilli >= needMilli
      ? []
      : [{ code, needMilli, haveMilli, shortMilli: needMilli - haveMilli }],
  )
  const costCents = sumOf(parts, (part) => part.costCents)
  const unitCostCents = shareHalfUp(costCents, 1000, madeMilli)
  const canBuild = !short.length
  return { assemblyId: id, builds, madeMilli, costCents, unitCostCents, canBuild, parts, short, warnings }
}

/** Takes a part from the shelf of that day, or as much of it as there is. Its cost comes from `source`. */
function takePart(shelf: Shelf, source: Shelf, { qty_milli, description }: Component, builds: number): BuildPart {
  const { id: itemId, code, onHand: haveMilli } = shelf.item
  const needMilli = qty_milli * builds
  const taken = Math.max(0, Math.min(needMilli, haveMilli))
  const costCents = takeCostOf(source, taken)
  shelf.item.onHand = haveMilli - taken
  return { kind: 'item', itemId, code, description, needMilli, haveMilli, costCents }
}

/** Takes a quantity at the cost of the goods on a shelf. */
function takeCostOf({ item, layers }: Shelf, qtyMilli: number): number {
  if (layers) return drawLayers(layers, qtyMilli).cost
  const cost = item.onHand > 0 ? shareHalfUp(item.value, qtyMilli, item.onHand) : 0
  item.onHand -= qtyMilli
  item.value -= cost
  return cost
}

const takeCost = ({ account_id, account_code, ...component }: Component, builds: number): BuildPart => ({
  kind: 'account',
  accountId: account_id ?? undefined,
  code: account_code ?? '',
  description: component.description,
  needMilli: component.qty_milli * builds,
  haveMilli: null,
  costCents: component.cost_cents * builds,
})
