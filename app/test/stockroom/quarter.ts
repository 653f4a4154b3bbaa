/** A quarter of a brewery, as books have it, and as plain sums say. */
import { type Books, value } from '../../src/core/ledger/books'
import { voidBill } from '../../src/core/purchasing/bill-entering'
import { voidInvoice } from '../../src/core/sales/invoice-issuing'
import { adjustStock } from '../../src/core/stockroom/counts/adjusting'
import { voidCount } from '../../src/core/stockroom/counts/count-voiding'
import { locationStock } from '../../src/core/stockroom/places/holdings'
import { createLocation } from '../../src/core/stockroom/places/locations'
import { transferStock } from '../../src/core/stockroom/places/placing'
import { buildAssembly } from '../../src/core/stockroom/recipes/building'
import { defineAssembly } from '../../src/core/stockroom/recipes/defining'
import { unbuild } from '../../src/core/stockroom/recipes/unbuilding'
import { setCostMethod } from '../../src/core/stockroom/tracking'
import { type Chance, chance } from '../chance'
import { buy, dayOf, openShop, sell } from './shop'

export type Method = 'average' | 'fifo'
type Pile = [units: number, cents: number][]

export const METHODS: Method[] = ['average', 'fifo']
/** The last days of March, April and May. */
export const MONTH_ENDS = [31, 61, 92]
export const MALT_PER_KEG = 2

/** A part of an amount, half a cent rounded up, or down. */
const shareOf = (cents: number, part: number, whole: number, isDown = false): number =>
  Math.floor((2 * cents * part + whole - (isDown ? 1 : 0)) / (2 * whole))

const sum = (pile: Pile, which: 0 | 1): number => pile.reduce((total, layer) => total + layer[which], 0)

const mix = (pile: Pile): unknown => pile.splice(0, pile.length, [sum(pile, 0), sum(pile, 1)])

/** Takes units off a pile, and gives what they have cost. A count leaves half a cent there at the average. */
function take(pile: Pile, units: number, method: Method, isCounted: boolean): number {
  if (method === 'average') mix(pile)
  let [rest, cost] = [units, 0]
  for (let [there, cents] = pile[0] ?? [0, 0]; rest > 0; [there, cents] = pile[0] ?? [0, 0]) {
    const taken = Math.min(there, rest)
    const part = shareOf(cents, taken, there, isCounted && method === 'average')
    if (taken === there) pile.shift()
    else pile[0] = [there - taken, cents - part]
    cost += part
    rest -= taken
  }
  return cost
}

type Item = 'MALT' | 'KEG'

/** What a paper does. Each has a day of its own, and so has its void, unless that is on the same day, as with any count. */
interface Paper {
  day: number
  does: 'buy' | 'sell' | 'build' | 'lose' | 'find'
  item: Item
  units: number
  cents: number
  voidOn: number | null
}

/** How an item was costed before that was changed, and the day on which the last goods had left by then. */
interface Earlier {
  item: Item
  was: Method
  until: number
}

interface Costing {
  now: Record<Item, Method>
  earlier: Earlier[]
}

/** Works out from the beginning what was there on a day, and what had gone, with all that was known by then. */
export function reckon(papers: Paper[], { now, earlier }: Costing, end: number) {
  const piles: Record<Item, Pile> = { MALT: [], KEG: [] }
  const costs = new Map<Paper, number>()
  const running = new Set(earlier)
  const deeds = papers
    .filter((paper) => paper.voidOn !== paper.day)
    .flatMap((paper) => [paper.day, paper.voidOn ?? []].flat().map((day) => ({ day, paper })))
    .filter(({ day }) => day <= end)
  for (const { day, paper } of deeds.toSorted((one, other) => one.day - other.day)) {
    for (const period of running) {
      if (period.until >= day) continue
      running.delete(period)
      // What was there at the average stays one part.
      if (period.was === 'average') mix(piles[period.item])
    }
    const { does, item, units, cents, voidOn } = paper
    const neverCame = voidOn !== null && voidOn <= end
    const from = does === 'build' ? 'MALT' : item
    const taken = does === 'build' ? units * MALT_PER_KEG : units
    const method = earlier.find((period) => period.item === from && day <= period.until)?.was ?? now[from]
    if (day === voidOn) {
      if (does !== 'buy') piles[from].push([taken, costs.get(paper) ?? 0])
      costs.delete(paper)
    } else if (does === 'find') {
      const value = shareOf(sum(piles[item], 1), units, sum(piles[item], 0))
      piles[item].push([units, value])
      costs.set(paper, 0 - value)
    } else if (does !== 'buy') {
      costs.set(paper, take(piles[from], taken, method, does === 'lose'))
    }
    if (day !== voidOn && !neverCame && does === 'buy') piles[item].push([units, cents])
    if (day !== voidOn && !neverCame && does === 'build') piles.KEG.push([units, costs.get(paper) ?? 0])
  }
  const sold = [...costs].reduce((total, [{ does }, cost]) => (does === 'build' ? total : total + cost), 0)
  return [...Object.values(piles).map((pile) => [sum(pile, 0), sum(pile, 1)]), sold]
}

/** Types a paper, and gives the way to make it void. */
function typeIn(db: Books, { day, does, item: itemCode, units, cents }: Paper): (date: string) => unknown {
  const date = dayOf(day)
  if (does === 'buy') {
    const id = buy(db, itemCode, day, units, cents)
    return (date) => voidBill(db, id, { date })
  }
  if (does === 'sell') {
    const { id } = sell(db, itemCode, day, [units])
    return (date) => voidInvoice(db, id, { date })
  }
  if (does === 'build') {
    const { buildId } = buildAssembly(db, { assemblyId: 1, builds: units, date })
    return (date) => unbuild(db, { buildId, date })
  }
  adjustStock(db, { itemCode, qtyChange: units * (does === 'lose' ? -1000 : 1000), date, reason: 'Counted' })
  const moveId = value<number>(db, "SELECT MAX(id) FROM stock_moves WHERE kind = 'adjust' AND qty_milli <> 0") ?? 0
  return () => voidCount(db, { moveId })
}

/** A quarter of a brewery whose papers are typed in any order, and void in any order, with changes of costing in between. */
export function typeQuarter(seed: number) {
  const by = chance(seed)
  const db = openShop('MALT', 'KEG')
  for (const code of ['YARD', 'VAN']) createLocation(db, { code, name: code })
  defineAssembly(db, { itemCode: 'KEG', components: [{ itemCode: 'MALT', qty: MALT_PER_KEG * 1000 }] })
  const days = Array.from({ length: (MONTH_ENDS.at(-1) ?? 0) - 2 }, (_, place) => place + 3)
  const dayAfter = (day: number): number =>
    days.splice(days.indexOf(by.pick(days.filter((each) => each > day))), 1)[0] ?? 0
  const papers = Array.from({ length: 50 }, (): Paper => {
    const does = by.pick(['buy', 'buy', 'sell', 'sell', 'build', 'lose', 'find'] as const)
    const [day, units] = [dayAfter(0), 1 + by.below(20)]
    const isVoid = by.below(3) === 0
    const onItsDay = does === 'lose' || does === 'find' || by.below(3) === 0 || !days.some((each) => each > day)
    const item = does === 'build' ? 'KEG' : by.pick(['MALT', 'KEG'] as const)
    const cents = units * (90 + by.below(60)) + 1
    return { day, does, item, units, cents, voidOn: isVoid ? (onItsDay ? day : dayAfter(day)) : null }
  })
  const opening: Paper[] = [
    { day: 1, does: 'buy', item: 'MALT', units: 1500, cents: 151_500, voidOn: null },
    { day: 2, does: 'buy', item: 'KEG', units: 500, cents: 153_500, voidOn: null },
  ]
  for (const paper of opening) typeIn(db, paper)

  const costing: Costing = { now: { MALT: 'average', KEG: 'average' }, earlier: [] }
  const typed = new Set<Paper>()
  const waiting: (() => unknown)[] = []
  for (const paper of shuffled(papers, by)) {
    // Every third one is void at once, and typed again.
    if (by.below(3) === 0) typeIn(db, paper)(dayOf(paper.day))
    const undo = typeIn(db, paper)
    typed.add(paper)
    const { day, voidOn } = paper
    const makeVoid = () => {
      undo(dayOf(voidOn ?? day))
      if (voidOn === day) typed.delete(paper)
    }
    if (voidOn !== null) waiting.push(makeVoid)
    if (waiting.length && by.below(2)) waiting.splice(by.below(waiting.length), 1)[0]?.()
    if (by.below(6) === 0) changeCosting(db, by, costing, [...typed])
    if (by.below(6) === 0) transferSome(db, by)
  }
  for (const undo of waiting) undo()
  return { db, papers: [...opening, ...papers], costing }
}

/** A change applies behind the last goods that have left by then. */
function changeCosting(db: Books, by: Chance, { now, earlier }: Costing, typed: Paper[]): void {
  const [item, method] = [by.pick(['MALT', 'KEG'] as const), by.pick(METHODS)]
  const takes = ({ does, item: other }: Paper) =>
    does === 'build' ? item === 'MALT' : item === other && (does === 'sell' || does === 'lose')
  const until = Math.max(0, ...typed.filter(takes).map(({ day }) => day))
  const isOver = earlier.some((period) => period.item === item && period.until >= until)
  if (method !== now[item] && until && !isOver) earlier.push({ item, was: now[item], until })
  now[item] = method
  setCostMethod(db, { itemCode: item, method })
}

function transferSome(db: Books, by: Chance): void {
  const { itemId, locationId } = by.pick(locationStock(db).filter(({ qtyMilli }) => qtyMilli > 10_000)) ?? {}
  if (!itemId || !locationId) return
  const transfer = { itemId, fromLocationId: locationId, toLocationId: 3 - locationId, date: dayOf(1 + by.below(92)) }
  transferStock(db, { ...transfer, qtyMilli: 1000 * (1 + by.below(10)) })
}

/** Puts papers into any order. */
const shuffled = (papers: Paper[], by: Chance): Paper[] =>
  papers
    .map((paper) => ({ paper, place: by.below(1_000_000) }))
    .toSorted((one, other) => one.place - other.place)
    .map(({ paper }) => paper)
