/** Works out what goods would cost if they left on a day, or if a count found or missed them. Nothing is changed. */
import { groupedBy } from '../../grouping'
import { type Books, value } from '../../ledger/books'
import { sumOf, unitsOf } from '../../ledger/money'
import { LAST_DATE } from '../../ledger/ranges'
import { type ItemRow, itemById } from '../items'
import type { CostedMove } from '../moves'
import { type Lowest, lowestAfter } from '../stock'
import { historySince } from './history'
import { type Cost, type Taken, worthOf } from './layers'
import { carryOut, stepsOf } from './replay'

/** Goods that leave the stock. */
interface Leaving {
  itemId: number | null
  qtyMilli: number | null
}

interface Left {
  item: ItemRow
  qtyMilli: number
  taken: Taken
  /** How much of it is not there, and has not come in since. */
  missingMilli: number
  /** How far the quantity falls on a later day, if what was there has gone out since. */
  gone: Lowest | null
}

/**
 * What would become of goods that leave on a day; null for a line without any. Each line finds what those before it have left.
 */
export function wouldLeave(db: Books, lines: Leaving[], asOf?: string | null): (Left | null)[] {
  const left = new Map<Leaving, Left>()
  const leaving = lines.filter(({ qtyMilli }) => qtyMilli !== null && qtyMilli > 0)
  for (const [itemId, ofItem] of groupedBy(leaving, (line) => line.itemId)) {
    const item = itemById(db, itemId)
    if (!item?.tracked) continue
    const quantities = ofItem.map(({ qtyMilli }) => qtyMilli ?? 0)
    const found = leaveShelf(db, item, quantities, asOf || LAST_DATE)
    for (const [place, line] of ofItem.entries()) left.set(line, found[place] as Left)
  }
  return lines.map((line) => left.get(line) ?? null)
}

function leaveShelf(db: Books, item: ItemRow, quantities: number[], day: string): Left[] {
  const { costs, thenMilli } = tryOut(
    db,
    item.id,
    day,
    quantities.map((qtyMilli) => ({ kind: 'sale', qty_milli: -qtyMilli })),
  )
  const sinceMilli =
    value<number>(db, 'SELECT SUM(qty_milli) FROM stock_moves WHERE item_id = ? AND moved_on > ?', item.id, day) ?? 0
  const lowest = lowestAfter(db, item.id, thenMilli, day)
  const wereThere = sumOf(quantities, (qtyMilli) => qtyMilli) <= thenMilli
  let wantedMilli = 0
  return quantities.map((qtyMilli, place) => {
    wantedMilli += qtyMilli
    const taken = costs[place]?.taken[0] as Taken
    const missingMilli = Math.min(taken.missingMilli, Math.max(0, wantedMilli - thenMilli - sinceMilli))
    const gone = { ...lowest, leftMilli: lowest.leftMilli - wantedMilli }
    return { item, qtyMilli, taken, missingMilli, gone: wereThere && gone.leftMilli < 0 ? gone : null }
  })
}

/** What goods are worth that a count finds on a day, one after the other; below 0 for those that it misses. */
export function wouldCount(db: Books, itemId: number, day: string, quantities: number[]): number[] {
  const counted = quantities.map((qty_milli) => ({ kind: 'adjust', qty_milli }) as const)
  return tryOut(db, itemId, day, counted).costs.map(({ cents }) => 0 - cents)
}

/** No movement has such an id yet. */
const NEXT_ID = 2 ** 50

/**
 * Lets movements happen on a day, after all others of it, and gives what their goods have cost by the end of the month. Also
 * gives how much there was before.
 */
function tryOut(
  db: Books,
  itemId: number,
  day: string,
  tried: Pick<CostedMove, 'kind' | 'qty_milli'>[],
): { costs: Cost[]; thenMilli: number } {
  const { shelf, qty, moves, earlier } = historySince(db, itemId, day)
  const added = tried.map((move, place): CostedMove => {
    const id = NEXT_ID + place
    const nothing = { bill_id: null, build_id: null, takes_back: null, value_cents: 0 }
    return { ...move, ...nothing, id, moved_on: day, invoice_id: move.kind === 'sale' ? id : null }
  })
  const steps = stepsOf([...moves, ...added], earlier)
  carryOut(shelf, steps)
  const thenMilli = qty + sumOf(moves, (move) => (move.moved_on <= day ? move.qty_milli : 0))
  return { thenMilli, costs: added.map((move) => steps.find((step) => step.move === move)?.cost as Cost) }
}

/** What an item's shelf is worth on a day. */
export function worthOn(db: Books, itemId: number, day: string): number {
  const { shelf, moves, earlier } = historySince(db, itemId, day)
  const steps = stepsOf(moves, earlier)
  carryOut(
    shelf,
    steps.filter(({ move }) => move.moved_on <= day),
  )
  return worthOf(shelf)
}

/** Says that goods were there on the day on which they left, but have gone out since. */
export const fallsTo = (code: string, qtyMilli: number, how: string, { leftMilli, on }: Lowest): string =>
  `${code}: ${unitsOf(qtyMilli)} ${how}, but what was there has gone out since. Stock falls to ${unitsOf(leftMilli)} on ${on}.`
