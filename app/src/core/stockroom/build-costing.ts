/** Works out which parts a number of builds would need, and what they would cost. Nothing is changed. */
import { quantityFrom, wholeFrom } from '../input'
import type { Books } from '../ledger/books'
import { shareHalfUp, sumOf } from '../ledger/money'
import { type Component, existingAssembly } from './assemblies'
import { drawLayers } from './fifo'
import { type Shelf, shelvesAt } from './shelves'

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
}

export function assemblyCost(db: Books, { assemblyId, builds: asked, asOf }: CostingAsked): BuildCosting {
  const { id, yield_milli, components } = existingAssembly(db, assemblyId)
  const refusal = 'A build count has to be a whole number, one or more'
  const builds = wholeFrom(asked ?? 1, refusal, 1)
  const madeMilli = quantityFrom(yield_milli * builds, refusal)

  const shelfOf = shelvesAt(db, asOf)
  const parts = components.map((component) => {
    const shelf = component.item_id === null ? null : shelfOf(component.item_id)
    return shelf ? takePart(shelf, component, builds) : takeCost(component, builds)
  })
  const short = parts.flatMap(({ code, needMilli, haveMilli }): Shortage[] =>
    haveMilli === null || haveMilli >= needMilli
      ? []
      : [{ code, needMilli, haveMilli, shortMilli: needMilli - haveMilli }],
  )
  const costCents = sumOf(parts, (part) => part.costCents)
  const unitCostCents = shareHalfUp(costCents, 1000, madeMilli)
  return { assemblyId: id, builds, madeMilli, costCents, unitCostCents, canBuild: !short.length, parts, short }
}

/** Takes a part from the stock, or as much of it as there is. */
function takePart({ item, layers }: Shelf, { qty_milli, description }: Component, builds: number): BuildPart {
  const needMilli = qty_milli * builds
  const haveMilli = item.onHand
  const taken = Math.max(0, Math.min(needMilli, haveMilli))
  const atAverage = () => (taken > 0 ? shareHalfUp(item.value, taken, haveMilli) : 0)
  const costCents = layers ? drawLayers(layers, needMilli).cost : atAverage()
  item.onHand -= taken
  item.value -= costCents
  return { kind: 'item', itemId: item.id, code: item.code, description, needMilli, haveMilli, costCents }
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
