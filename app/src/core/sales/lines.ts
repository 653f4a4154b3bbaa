/** One line of a sales document: how it arrives, and what it is checked for. */
import { priceFrom, quantityFrom, textFrom, wholeFrom } from '../input'
import { accountByCode } from '../ledger/accounts'
import type { Books } from '../ledger/books'
import { checkedSize, lineAmount, sumOf } from '../ledger/money'
import { type ItemRow, itemByCode } from '../stockroom/items'
import type { Part } from '../trade/posting'

export interface LineInput {
  itemCode?: string | null
  /** The item's name when nobody says. */
  description?: string | null
  /** Thousandths; one unit when nobody says. */
  qty?: number | null
  /** Cents for one unit; the item's price when nobody says. */
  unitPrice?: number | null
  taxable?: boolean | null
  /** Earns into this account in place of the item's. */
  revenueAccountCode?: string | null
}

/** A line as it is kept. Each kind of document has a table of its own, with a column more that names the document. */
export interface DocumentLineRow {
  id: number
  item_id: number | null
  description: string
  qty_milli: number
  unit_price_cents: number
  amount_cents: number
  taxable: 0 | 1
  revenue_account_id: number
  sort_order: number
  class_id?: number | null
}

/** A checked line, as its table keeps it. */
export type SalesLine = Omit<DocumentLineRow, 'id' | 'sort_order' | 'class_id'>

/** What a document does differently. */
export interface LineRules {
  archivedItems?: boolean
  /** Finds the account that takes a line, in place of the usual one. Its refusal begins with the line's name. */
  accountOf?: (line: LineInput, name: string) => number | undefined
}

/** Reads the lines in their order. The first that cannot be sold is refused by its number. */
export function readLines(db: Books, lines: LineInput[], rules: LineRules = {}): SalesLine[] {
  const read = lines.map((line, index) => readLine(db, line ?? {}, `Line ${index + 1}`, rules))
  checkedSize(sumOf(read, ({ amount_cents }) => amount_cents))
  return read
}

function readLine(db: Books, line: LineInput, name: string, rules: LineRules): SalesLine {
  const item = line.itemCode == null ? null : itemOf(db, line.itemCode, name, rules)
  const description = textFrom(line.description ?? item?.name, `${name}: needs a description`).trim()
  const quantity = quantityFrom(line.qty ?? 1000, `${name}: quantity must be a positive whole number of thousandths`)
  const given = line.unitPrice ?? item?.unit_price_cents
  if (given === undefined) throw new Error(`${name}: needs a unit price`)
  const price = priceFrom(given, `${name}: unit price must be whole cents`)
  return {
    item_id: item?.id ?? null,
    description,
    qty_milli: quantity,
    unit_price_cents: price,
    amount_cents: lineAmount(quantity, price),
    taxable: (line.taxable ?? item?.taxable ?? true) ? 1 : 0,
    revenue_account_id: rules.accountOf?.(line, name) ?? revenueAccountOf(db, line, item, name),
  }
}

function itemOf(db: Books, code: string, name: string, { archivedItems }: LineRules): ItemRow {
  const item = itemByCode(db, code)
  if (!item) throw new Error(`${name}: no item ${code}`)
  if (item.archived_at && !archivedItems) throw new Error(`${name}: item ${code} is archived`)
  return item
}

function revenueAccountOf(db: Books, { revenueAccountCode: code }: LineInput, item: ItemRow | null, name: string) {
  if (code == null) {
    if (!item) throw new Error(`${name}: needs a revenue account or an item`)
    return item.revenue_account_id
  }
  const account = accountByCode(db, code)
  if (!account) throw new Error(`${name}: no account numbered ${code}`)
  if (account.type !== 'revenue') throw new Error(`${name}: ${code} is not a revenue account`)
  return account.id
}

/** A document's tax rate, in basis points. */
export const taxRateFrom = (given: unknown): number => wholeFrom(given, 'The tax rate must be whole basis points', 0)

/** What a line brings to the entry of its document. */
export const asPart = ({ revenue_account_id, class_id, amount_cents }: DocumentLineRow): Part => ({
  accountId: revenue_account_id,
  classId: class_id,
  amountCents: amount_cents,
})
