/** Brings the books in line with a count of the shelves, or writes stock off. */
import { dayFrom, textFrom, wholeFrom } from '../input'
import { accountByCode } from '../ledger/accounts'
import { type Books, transact } from '../ledger/books'
import { postEntry } from '../ledger/journal'
import { shareHalfUp } from '../ledger/money'
import { fifoCost } from './fifo'
import { recordMove } from './moves'
import { type ItemStock, stockOf } from './stock'

export interface Adjustment {
  itemCode: string
  /** What was counted, in thousandths; goes before `qtyChange`. */
  countedMilli?: number | null
  qtyChange?: number | null
  date: string
  reason: string
  /** Takes the difference; the item's cost of sales account when nobody says. */
  accountCode?: string | null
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
  const value = worthOf(db, stock, change, date)
  // A count that finds nothing where nothing should be can still find a value that was left behind.
  if (change === 0 && !(counted && value !== 0)) return { changed: false, onHand: stock.onHand, value: stock.value }
  const accountId = otherSide(db, adjustment, stock)

  return transact(db, () => {
    const entryId = value === 0 ? null : postDifference(db, { date, reason }, stock, accountId, value)
    recordMove(db, {
      item_id: stock.id,
      moved_on: date,
      kind: 'adjust',
      qty_milli: change,
      value_cents: value,
      entry_id: entryId,
      note: reason,
    })
    return { changed: true, entryId, change, value, onHand: stock.onHand + change, value_cents: stock.value + value }
  })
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

function otherSide(db: Books, { accountCode }: Adjustment, stock: ItemStock): number {
  const chosen = accountCode == null ? null : accountByCode(db, accountCode)
  const accountId = chosen?.id ?? stock.cogs_account_id
  if (accountId === null) throw new Error('An adjustment needs an account to write the difference to.')
  if (accountId === stock.inventory_account_id) {
    throw new Error(`${stock.inventory_code} holds this stock itself. Write the difference to another account.`)
  }
  return accountId
}

function postDifference(
  db: Books,
  { date, reason }: Pick<Adjustment, 'date' | 'reason'>,
  stock: ItemStock,
  accountId: number,
  value: number,
): number {
  const [debited, credited] =
    value > 0 ? [stock.inventory_account_id, accountId] : [accountId, stock.inventory_account_id]
  const lines = [
    { accountId: debited, debit: Math.abs(value) },
    { accountId: credited, credit: Math.abs(value) },
  ]
  return postEntry(db, { date, memo: `Stock adjustment, ${stock.code}: ${reason}`, lines }, { source: 'stock' })
}
