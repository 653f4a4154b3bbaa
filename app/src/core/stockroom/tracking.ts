/** Sets which items have their stock counted, with which accounts and which method of costing. */
import { counted } from '../counted'
import { oneOf } from '../input'
import { type Books, insert, row, transact, update, value } from '../ledger/books'
import { accountFor } from '../ledger/own-accounts'
import { FIRST_DATE, LAST_DATE } from '../ledger/ranges'
import { movesBetween } from './costing/history'
import { costMethodOf, earlierPeriods, isWithin } from './costing/periods'
import { stepsOf } from './costing/replay'
import { existingItem } from './items'
import { COST_METHODS, type CostMethod, type ItemStock, stockOf } from './stock'

interface Tracking {
  itemCode: string
  /** The asset account for the value of the stock. */
  inventoryCode?: string | null
  /** The expense account for the cost of sales. */
  cogsCode?: string | null
}

export function trackItem(db: Books, { itemCode, inventoryCode, cogsCode }: Tracking): ItemStock {
  const item = existingItem(db, itemCode)
  const inventory = accountFor(db, 'inventory', inventoryCode)
  if (inventory.type !== 'asset') throw new Error(`Stock is an asset, and ${inventory.code} is ${inventory.type}`)
  const cogs = accountFor(db, 'costOfSales', cogsCode)
  if (cogs.type !== 'expense') throw new Error(`Cost of sales is an expense, and ${cogs.code} is ${cogs.type}`)
  update(db, 'items', item.id, { tracked: 1, inventory_account_id: inventory.id, cogs_account_id: cogs.id })
  return stockOf(db, item.code)
}

/**
 * Stops counting an item's stock. That is possible only while there are no movements, and no draft of a bill would post
 * its goods to the stock account.
 */
export function untrackItem(db: Books, { itemCode }: { itemCode: string }): true {
  const item = existingItem(db, itemCode)
  // A count of nothing has moved nothing.
  const moved = 'SELECT 1 FROM stock_moves WHERE item_id = ? AND (qty_milli <> 0 OR value_cents <> 0) LIMIT 1'
  if (value(db, moved, item.id) !== null) {
    throw new Error(`${item.code} has stock movements, so its stock stays counted.`)
  }
  const draft = row<{ vendor: string; reference: string; date: string }>(
    db,
    `SELECT v.name AS vendor, b.reference, b.bill_date AS date
     FROM bill_lines l JOIN bills b ON b.id = l.bill_id JOIN vendors v ON v.id = b.vendor_id
     WHERE l.item_id = ? AND b.status = 'draft' ORDER BY b.id LIMIT 1`,
    item.id,
  )
  if (draft) {
    const bill = `${draft.vendor} ${draft.reference}`.trim()
    throw new Error(`${item.code} is on a draft, the bill ${bill} of ${draft.date}. Enter that or void it first.`)
  }
  update(db, 'items', item.id, { tracked: 0 })
  return true
}

/**
 * Ends the present way of costing behind the last goods that had left by the end of any month, if any have since it began. What a
 * count had lost while its bill stood is among them: those months keep their costs, though the bill is void since.
 */
function endPeriod(db: Books, item_id: number): void {
  const moves = movesBetween(db, item_id, FIRST_DATE, LAST_DATE, '(receipt_id IS NULL OR qty_milli < 0)')
  const last = stepsOf(moves).findLast(({ does }) => does === 'take')
  const before = earlierPeriods(db, item_id).at(-1)
  if (!last || (before && isWithin(before, last.move.moved_on, last.place))) return
  insert(db, 'earlier_cost_methods', { item_id, method: costMethodOf(db, item_id), last_move_id: last.place })
}

/**
 * Sets the method of costing for future sales. What was posted before stays unchanged, and what is typed late for the time
 * before the last sale is costed as it was then.
 */
export function setCostMethod(db: Books, { itemCode, method: asked }: { itemCode: string; method: CostMethod }) {
  const method = oneOf(asked, COST_METHODS, `Not a way of costing stock: ${asked}. It is "average" or "fifo".`)
  const item = existingItem(db, itemCode)
  if (!item.tracked) throw new Error(`${item.code} is not a tracked item, so there is nothing to cost`)
  const salesAlreadyCosted =
    value<number>(
      db,
      `SELECT COUNT(*) FROM stock_moves WHERE item_id = ? AND kind = 'sale' AND qty_milli < 0`,
      item.id,
    ) ?? 0
  transact(db, () => {
    if (method !== costMethodOf(db, item.id)) endPeriod(db, item.id)
    update(db, 'items', item.id, { cost_method: method })
  })
  const note = salesAlreadyCosted
    ? `${counted(salesAlreadyCosted, 'sale')} already carry a cost worked out the old way. Those are not restated; this applies from the next sale.`
    : ''
  return { method, salesAlreadyCosted, note }
}
