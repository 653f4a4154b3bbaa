/** Brings the books in line with a count of the shelves, or writes stock off. */
import { dayFrom, priceFrom, textFrom, wholeFrom } from '../input'
import { accountByCode, existingAccount, isIncome } from '../ledger/accounts'
import { type Books, row, transact } from '../ledger/books'
import { debitOf, postEntry } from '../ledger/journal'
import { lineAmount, shareHalfUp, sumOf } from '../ledger/money'
import { codeFor } from '../ledger/own-accounts'
import { LAST_DATE } from '../ledger/ranges'
import { fifoCost } from './fifo'
import { recordMove, type StockMove } from './moves'
import { type ItemStock, stockOf, unclaimedOn } from './stock'

export interface Adjustment {
  itemCode: string
  /** What was counted, in thousandths; goes before `qtyChange`. */
  countedMilli?: number | null
  qtyChange?: number | null
  date: string
  reason: string
  /** Takes the difference; the item's cost of sales account when nobody says. */
  accountCode?: string | null
  /** What one of them cost, in cents. It counts for goods that the books know no cost of, and would take at nothing. */
  unitCost?: number | null
}

export type Adjusted =
  | { changed: false; onHand: number; value: number }
  | { changed: true; entryId: number | null; change: number; value: number; onHand: number; value_cents: number }

export function adjustStock(db: Books, adjustment: Adjustment): Adjusted {
  const date = dayFrom(adjustment.date, 'An adjustment needs a date, as YYYY-MM-DD')
  const reason = textFrom(adjustment.reason, 'Say why the stock is being adjusted.')
  const stock = stockOf(db, adjustment.itemCode, date)
  if (!stock.tracked) throw new Error(`${stock.code} is not a tracked item.`)

  const counted = adjustment.countedMilli != null
  const quantity = wholeFrom(
    adjustment.countedMilli ?? adjustment.qtyChange ?? 0,
    'An adjustment is a whole number of thousandths',
  )
  if (counted && quantity < 0) throw new Error('A count cannot be below zero. Type what is on the shelf.')
  const change = counted ? quantity - stock.onHand : quantity
  const moves = movesFor(db, stock, change, { date, unitCost: adjustment.unitCost })
  const value = sumOf(moves, ({ value_cents }) => value_cents)
  // A count that finds nothing where nothing should be can still find a value that was left behind.
  if (change === 0 && !(counted && value !== 0)) return { changed: false, onHand: stock.onHand, value: stock.value }
  const areFirst = adjustment.unitCost != null && lastCostOf(db, stock.id, date) === null
  const accountId = otherSide(db, adjustment, stock, areFirst)
  // The account may hold the first goods already, or have been credited with those that went back to their vendor.
  const booked = value < 0 || areFirst ? unclaimedOn(db, stock.inventory_account_id, value, date) : 0

  return transact(db, () => {
    const entryId = postDifference(db, { date, reason }, stock, accountId, value - booked)
    const move = { item_id: stock.id, moved_on: date, kind: 'adjust', entry_id: entryId, note: reason } as const
    for (const each of moves) recordMove(db, { ...move, ...each })
    return { changed: true, entryId, change, value, onHand: stock.onHand + change, value_cents: stock.value + value }
  })
}

type Moved = Pick<StockMove, 'qty_milli' | 'value_cents'>

/** What moves when the stock changes by a quantity, and what that is worth. */
function movesFor(
  db: Books,
  stock: ItemStock,
  change: number,
  { date, unitCost }: { date: string; unitCost?: number | null },
): Moved[] {
  const { onHand, value } = stock
  const left = onHand + change
  const isCosted = onHand > 0 && value > 0
  if (unitCost == null || isCosted || left <= 0) {
    return [{ qty_milli: change, value_cents: worthOf(db, stock, change, date) }]
  }
  const cost = priceFrom(unitCost, 'What one of them cost has to be whole cents')
  // The shelf is emptied first: whatever went wrong before takes no part in what these goods cost.
  const emptied = { qty_milli: 0 - onHand, value_cents: 0 - value }
  const found = { qty_milli: left, value_cents: lineAmount(left, cost) }
  return onHand || value ? [emptied, found] : [found]
}

/** What a change is worth. Nothing on hand is worth nothing, also where goods were sold before their bill arrived. */
function worthOf(db: Books, { id, onHand, value, cost_method }: ItemStock, change: number, date: string): number {
  const left = onHand + change
  if (left === 0 || (onHand > 0 && left < 0)) return 0 - value
  if (change < 0 && cost_method === 'fifo') {
    return 0 - fifoCost(db, { itemId: id, qtyMilli: -change, asOf: date }).cost
  }
  return onHand > 0 ? shareHalfUp(value, change, onHand) : 0
}

/** The account that takes the difference. The first goods of a business are no gain: the owner has brought them in. */
function otherSide(db: Books, { accountCode }: Adjustment, stock: ItemStock, areFirst: boolean): number {
  const chosen = accountCode == null ? null : accountByCode(db, accountCode)
  const usual = areFirst ? existingAccount(db, codeFor(db, 'capital')).id : stock.cogs_account_id
  const accountId = chosen && !(areFirst && isIncome(chosen)) ? chosen.id : usual
  if (accountId === null) throw new Error('An adjustment needs an account to write the difference to.')
  if (accountId === stock.inventory_account_id) {
    throw new Error(`${stock.inventory_code} holds this stock itself. Write the difference to another account.`)
  }
  return accountId
}

/** What one of an item cost when some last came in, in cents; null as long as none has ever cost anything. */
function lastCostOf(db: Books, itemId: number, asOf: string): number | null {
  const last = row<Moved>(
    db,
    `SELECT qty_milli, value_cents FROM stock_moves
     WHERE item_id = ? AND moved_on <= ? AND qty_milli > 0 AND value_cents > 0 ORDER BY moved_on DESC, id DESC LIMIT 1`,
    itemId,
    asOf,
  )
  return last && shareHalfUp(last.value_cents, 1000, last.qty_milli)
}

/** An item as somebody counts it at a date, with what one of it last cost. */
export const stockToCount = (db: Books, { itemCode, asOf }: { itemCode: string; asOf?: string | null }) => {
  const stock = stockOf(db, itemCode, asOf)
  return { ...stock, lastCost: lastCostOf(db, stock.id, asOf || LAST_DATE) }
}

/** Gives the entry's id, or null when there is nothing to post. */
function postDifference(
  db: Books,
  { date, reason }: Pick<Adjustment, 'date' | 'reason'>,
  stock: ItemStock,
  accountId: number,
  cents: number,
): number | null {
  if (cents === 0) return null
  const lines = [
    { accountId: stock.inventory_account_id, ...debitOf(cents) },
    { accountId, ...debitOf(-cents) },
  ]
  const memo = `Stock adjustment, ${stock.code}: ${reason}`
  return postEntry(db, { date, memo, lines: cents > 0 ? lines : lines.reverse() }, { source: 'stock' })
}
