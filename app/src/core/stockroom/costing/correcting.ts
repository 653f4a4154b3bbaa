/** Corrects what goods have cost, once that is known otherwise: with one entry for a month, and one movement for each item. */
import { compareDates } from '../../dates'
import { type Books, change, rows } from '../../ledger/books'
import { postEntry } from '../../ledger/journal'
import { sumOf } from '../../ledger/money'
import { existingItemById, type ItemRow } from '../items'
import { type NewMove, recordMove } from '../moves'
import { type CostOfItem, linesOfItems, whereCostStands } from './cost-lines'
import { classOfSale, noteLateCosts } from './late-costs'

/** What has moved goods, as in "bill Ben 4471 is entered". The journal gives it as the reason for what it changes. */
export interface Cause {
  because: string
  billId?: number | null
}

/** What the books lack of an item's cost by the end of a month; below 0 for what they have too much. */
export interface Lack {
  itemId: number
  month: string
  /** The day since when. */
  on: string
  cents: number
  /** What each document has cost more, by the first of its movements. */
  changes: Map<number, number>
}

export interface Correction {
  item: ItemRow
  on: string
  moveIds: number[]
  /** Where it counts. */
  costs: CostOfItem[]
  /** What has taken the goods. */
  taken: Taken[]
}

/** What a document has taken of an item: an invoice, a build or a count. */
interface Taken {
  cents: number
  number: string | null
  classId: number | null
  buildId: number | null
  productId: number | null
  /** What its cost was posted with. */
  entryId: number | null
}

/** Records what an item's goods have cost more. What was built of them has then cost more too. */
export function correctItem(
  db: Books,
  { itemId, month, on, cents, changes }: Lack,
  { because, billId }: Cause,
): Correction {
  const item = existingItemById(db, itemId)
  const taken = takenBy(db, item, changes)
  noteLateCosts(db, itemId, month, changes)
  const record = (move: Pick<NewMove, 'kind' | 'value_cents'> & Partial<NewMove>): number[] => {
    const usual = { item_id: itemId, moved_on: on, qty_milli: 0, entry_id: null, note: `since ${because}` }
    return move.value_cents ? [recordMove(db, { ...usual, ...move })] : []
  }
  // An earlier version may have left more or less than the documents have taken.
  const rest = cents - sumOf(taken, (each) => each.cents)
  const moveIds = [
    ...record({ kind: 'sale', value_cents: rest - cents, bill_id: billId }),
    ...record({ kind: 'adjust', value_cents: 0 - rest }),
    ...taken.flatMap(({ buildId: build_id, productId, cents: value_cents }) => {
      const product = { item_id: productId ?? 0, build_id, value_cents, note: `cost of ${item.code}, since ${because}` }
      return productId === null ? [] : record({ kind: 'adjust', ...product })
    }),
  ]
  const costs = taken.map((each) => whereItCounts(db, item, each, taken.length === 1))
  return { item, on, moveIds, costs: [...costs, { item, classId: null, cents: rest }], taken }
}

const takenBy = (db: Books, { id }: ItemRow, changes: Lack['changes']): Taken[] =>
  rows(
    db,
    `SELECT SUM(c.value ->> 1) AS cents, number, ${classOfSale('i', '@itemId')} AS classId, m.build_id AS buildId,
       a.item_id AS productId, IFNULL(MIN(m.entry_id), (
         SELECT MIN(entry_id) FROM stock_moves WHERE invoice_id = m.invoice_id AND item_id = m.item_id)) AS entryId
     FROM json_each(@changes) c CROSS JOIN stock_moves m ON m.id = c.value ->> 0 LEFT JOIN invoices i ON i.id = m.invoice_id
     LEFT JOIN builds b ON b.id = m.build_id LEFT JOIN assemblies a ON a.id = b.assembly_id
     GROUP BY m.invoice_id, m.build_id, IIF(COALESCE(m.invoice_id, m.build_id) IS NULL, m.id, NULL)
     HAVING SUM(c.value ->> 1) <> 0`,
    { itemId: id, changes: JSON.stringify([...changes]) },
  )

/** What was built into a product counts there. The cost of a count, or of a single invoice, may have been moved by a person. */
function whereItCounts(
  db: Books,
  item: ItemRow,
  { cents, number, classId, productId, entryId }: Taken,
  isOnly: boolean,
): CostOfItem {
  const on = (accountId: number | null, classId: number | null = null) => {
    return { item: { ...item, cogs_account_id: accountId }, classId, cents }
  }
  if (productId !== null) return on(existingItemById(db, productId).inventory_account_id)
  if (number !== null && !isOnly) return on(item.cogs_account_id, classId)
  const stands = whereCostStands(db, item, { entryId, classId })
  return on(stands.accountId, number === null ? stands.classId : classId)
}

/** Posts the corrections of a month together, dated by the last one. */
export function postTogether(db: Books, corrections: Correction[], { because }: Cause): void {
  const date = corrections
    .map(({ on }) => on)
    .sort(compareDates)
    .at(-1)
  if (!date) return
  const lines = linesOfItems(corrections.flatMap(({ costs }) => costs))
  const memo = `Cost of ${nameOf(corrections)} corrected, since ${because}`
  const entryId = lines.length ? postEntry(db, { date, memo, lines }, { source: 'cogs', reachesArchived: true }) : null
  change(
    db,
    'UPDATE stock_moves SET moved_on = ?, entry_id = ? WHERE id IN (SELECT value FROM json_each(?))',
    date,
    entryId,
    JSON.stringify(corrections.flatMap(({ moveIds }) => moveIds)),
  )
}

/** As in "3 items on 12 invoices". */
function nameOf(corrections: Correction[]): string {
  const [code, ...codes] = new Set(corrections.map(({ item }) => item.code))
  const [number, ...numbers] = new Set(corrections.flatMap(({ taken }) => taken.flatMap((each) => each.number ?? [])))
  const goods = codes.length ? `${codes.length + 1} items` : `${code}`
  if (!number) return goods
  return `${goods} on ${numbers.length ? `${numbers.length + 1} invoices` : `invoice ${number}`}`
}
