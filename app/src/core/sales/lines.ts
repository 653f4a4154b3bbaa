/** The lines of sales documents: reads and checks them. */
import { priceFrom, quantityFrom, textFrom, wholeFrom } from '../input'
import { accountByCode } from '../ledger/accounts'
import type { Books } from '../ledger/books'
import { checkedSize, lineAmount, sumOf } from '../ledger/money'
import { type ItemRow, itemByCode } from '../stockroom/items'
import { checkLength } from '../trade/lines'
import type { Part } from '../trade/posting'

export interface LineInput {
  itemCode?: string | null
  /** The item's name if left out. */
  description?: string | null
  /** Thousandths; one unit if left out. */
  qty?: number | null
  /** Cents for one unit; the item's price if left out. */
  unitPrice?: number | null
  taxable?: boolean | null
  /** The revenue account, if it is not the item's. */
  revenueAccountCode?: string | null
}

/**
 * A stored line. Each kind of document has a table of its own for its lines, with one more column for the document's
 * id.
 */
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

/** How the lines of one kind of document differ from the usual. */
interface LineRules {
  archivedItems?: boolean
  /**
   * Finds the account of a line in place of the usual way. Its error messages should begin with `name`, such as "Line
   * 2".
   */
  accountOf?: (line: LineInput, name: string) => number | undefined
}

/** Reads and checks lines. The error names the first line that is wrong by its number. */
export function readLines(db: Books, lines: LineInput[], rules: LineRules = {}): SalesLine[] {
  const read = lines.map((line, index) => readLine(db, line ?? {}, `Line ${index + 1}`, rules))
  checkLength(read)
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

/** The line as a part of its document's journal entry. */
export const asPart = ({ revenue_account_id, class_id, amount_cents }: DocumentLineRow): Part => ({
  accountId: revenue_account_id,
  classId: class_id,
  amountCents: amount_cents,
})
