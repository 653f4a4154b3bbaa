/** The things that a business sells. */
import { nameFrom, priceFrom, textOf } from '../input'
import { existingAccount } from '../ledger/accounts'
import { type Books, insert, rows } from '../ledger/books'
import type { ItemRow } from '../stockroom/items'

interface NewItem {
  code: string
  name: string
  description?: string | null
  /** Cents. */
  unitPrice?: number | null
  revenueAccountCode: string
  taxable?: boolean | null
}

export function createItem(db: Books, item: NewItem): number {
  const account = existingAccount(db, item.revenueAccountCode)
  if (account.type !== 'revenue') {
    throw new Error(`An item must point at a revenue account, but ${item.revenueAccountCode} is ${account.type}`)
  }
  const unit_price_cents = priceFrom(item.unitPrice ?? 0, 'Unit price must be whole cents')
  return insert(db, 'items', {
    code: nameFrom(item.code, 'An item needs a code'),
    name: nameFrom(item.name, 'An item needs a name'),
    description: textOf(item.description),
    unit_price_cents,
    revenue_account_id: account.id,
    taxable: (item.taxable ?? true) ? 1 : 0,
  })
}

/** The items that can be sold, by code, each with its revenue account. */
export const listItems = (db: Books): (ItemRow & { revenue_code: string; revenue_name: string })[] =>
  rows(
    db,
    `SELECT i.*, a.code AS revenue_code, a.name AS revenue_name
     FROM items i JOIN accounts a ON a.id = i.revenue_account_id
     WHERE i.archived_at IS NULL ORDER BY i.code`,
  )
