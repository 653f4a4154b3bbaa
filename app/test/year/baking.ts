/** The bakehouse: ingredients are bought, bread is built from them, and stock is counted. */
import { type Bakery, daysAfter, FIRST_DAY } from './bakery'
import { planPayment } from './buying'

interface Good {
  code: string
  name: string
  /** The selling price in cents; 0 for ingredients. */
  price: number
}

interface Ingredient extends Good {
  /** The mill's price for one unit, in cents. */
  cost: number
}

const INGREDIENTS: Ingredient[] = [
  { code: 'FLOUR', name: 'Flour by the kilo', price: 0, cost: 95 },
  { code: 'BUTTER', name: 'Butter by the kilo', price: 0, cost: 733 },
]

/** The breads, with the quantity of each ingredient for one, in thousandths. */
export const BREADS: (Good & { recipe: Record<string, number> })[] = [
  { code: 'LOAF', name: 'Sourdough loaf', price: 450, recipe: { FLOUR: 650 } },
  { code: 'BRIOCHE', name: 'Brioche', price: 625, recipe: { FLOUR: 310, BUTTER: 145 } },
]

export const GOODS: Good[] = [...INGREDIENTS, ...BREADS, { code: 'DELIVERY', name: 'Delivery', price: 900 }]

const MILL = 'Northern Mill'

/** Starts counting the stock. The opening stock comes in on a bill, which a credit on the old stock account pays. */
export async function furnishBakehouse({ ask }: Bakery): Promise<void> {
  for (const { code } of [...INGREDIENTS, ...BREADS]) await ask('stock:track', { itemCode: code })
  await ask('stock:setMethod', { itemCode: 'BUTTER', method: 'fifo' })
  for (const { code, recipe } of BREADS) {
    const ingredients = Object.entries(recipe).map(([itemCode, qty]) => ({ itemCode, qty }))
    const gas = { accountCode: '6990', description: 'Gas for the oven', cost: 12 }
    await ask('asm:define', { itemCode: code, components: [...ingredients, gas] })
  }
  for (const code of ['BAKEHOUSE', 'MARKET']) await ask('loc:create', { code, name: code })
  await ask('loc:setDefault', { locationId: 1 })
  const vendorId = await millOf({ ask })
  const lines = [
    { itemCode: 'FLOUR', qty: 2_000_000, amount: 200_000 },
    { itemCode: 'BUTTER', qty: 280_000, amount: 200_000 },
  ]
  const opening = { vendorId, reference: 'Opening stock' }
  const billId = await ask('bills:create', { ...opening, billDate: FIRST_DAY, lines, enter: true })
  const taken = [{ accountCode: '1300', amount: 400_000 }]
  const reason = 'The stock that the old books had'
  const creditId = await ask('vcredits:create', {
    ...opening,
    creditDate: FIRST_DAY,
    reason,
    lines: taken,
    enter: true,
  })
  await ask('vcredits:apply', { creditId, billId, amount: 400_000, date: FIRST_DAY })
}

const millOf = async ({ ask }: Pick<Bakery, 'ask'>): Promise<number> =>
  (await ask('vendors:list')).find(({ name }) => name === MILL)?.id ?? 0

/** Every morning, buys ingredients that are low, and bakes bread for the shelves. */
export async function bake(bakery: Bakery, day: string): Promise<void> {
  const { ask, by, size, times } = bakery
  const onHand = new Map((await ask('stock:list', {})).map(({ code, onHand }) => [code, onHand]))
  const isLow = (code: string, target: number) => (onHand.get(code) ?? 0) < target * 1000
  const shelf = Math.ceil(80 + 400 * size)

  const needed = INGREDIENTS.filter(({ code }) => isLow(code, shelf * 2))
  if (needed.length) {
    const billId = await ask('bills:create', {
      vendorId: await millOf({ ask }),
      billDate: day,
      reference: `NM ${day}`,
      lines: needed.map(({ code, cost }) => ({
        itemCode: code,
        qty: shelf * 5000,
        amount: Math.round(shelf * 5 * cost * (0.9 + by.below(20) / 100)),
      })),
      enter: true,
    })
    planPayment(bakery, billId, day)
  }
  for (const { code } of BREADS) {
    const recipe = await ask('asm:for', { itemCode: code })
    if (!recipe || !isLow(code, shelf)) continue
    const { buildId } = await ask('asm:build', { assemblyId: recipe.id, builds: shelf, date: day, lotCode: day })
    if (by.below(40) === 0) await ask('asm:unbuild', { buildId, date: day })
    else await goToMarket(bakery, recipe.item_id, day)
  }
  for (let count = times(0.2); count > 0; count--) {
    const { code } = by.pick(BREADS)
    const countedMilli = Math.max(0, (await ask('stock:item', { itemCode: code })).onHand - by.below(4) * 1000)
    await ask('stock:adjust', { itemCode: code, countedMilli, date: day, reason: 'Counted, and some was stale' })
  }
}

/** Takes some bread to the market, and brings it back the next day. */
async function goToMarket({ ask, on }: Bakery, itemId: number, day: string): Promise<void> {
  const [shelf] = await ask('loc:stock', { itemId, locationId: 1 })
  const qtyMilli = Math.min(5000, shelf?.qtyMilli ?? 0)
  if (qtyMilli <= 0) return
  const move = (fromLocationId: number, toLocationId: number, date: string) =>
    ask('loc:transfer', { itemId, fromLocationId, toLocationId, qtyMilli, date })
  await move(1, 2, day)
  on(daysAfter(day, 1), (next) => move(2, 1, next))
}
