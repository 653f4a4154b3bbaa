/**
 * Takes back what the last count had found too much, once another one says that it was wrong: 435 typed for 43.5, for example. It
 * is then as if it had been right on its own day, so nobody expects a bill for the rest.
 */
import { type Books, row, update, value } from '../../ledger/books'
import { checkOpenOn } from '../../ledger/open-period'
import { settlingCosts } from '../costing/settling'
import { existingItemById } from '../items'
import { type NewMove, recordMove, type StockMove } from '../moves'
import { reduceCount } from './giving-way'
import { countOf, isOfCount, leftOfCount, saysAll } from './standing'

/** What the last count by a day has found, or the one that it has corrected; null if nothing is left of that. */
export const lastFound = (db: Books, itemId: number, asOf: string): StockMove | null =>
  row(
    db,
    `WITH last AS (
       SELECT IFNULL((SELECT MAX(takes_back) FROM stock_moves WHERE receipt_id = m.id), id) AS id FROM stock_moves m
       WHERE item_id = @itemId AND moved_on <= @asOf AND ${saysAll('m')} ORDER BY moved_on DESC, id DESC LIMIT 1)
     SELECT * FROM stock_moves f WHERE item_id = @itemId AND ${isOfCount('f')} AND ${leftOfCount('f', 'qty_milli')} > 0
       AND ${countOf('f')} = (SELECT ${countOf('m')} FROM stock_moves m WHERE id = (SELECT id FROM last))
     ORDER BY id DESC LIMIT 1`,
    { itemId, asOf },
  )

/** Records a count that has found fewer because that one was wrong, and gives the entry that takes back the difference. */
export function correctCount(
  db: Books,
  count: Omit<NewMove, 'qty_milli' | 'value_cents' | 'entry_id'>,
  { wrong, tooManyMilli }: { wrong: StockMove; tooManyMilli: number },
): number | null {
  const { id: moveId, item_id: itemId, moved_on: on, location_id } = wrong
  const { code } = existingItemById(db, itemId)
  checkOpenOn(db, count.moved_on)
  let entryId: number | null = null
  settlingCosts(db, [itemId], { because: `the count of ${code} on ${on} was wrong` }, () => {
    const id = recordMove(db, { ...count, qty_milli: 0, value_cents: 0, entry_id: null })
    const receipt = { id, item_id: itemId, moved_on: on, location_id, qty_milli: 0 }
    reduceCount(
      db,
      { moveId, itemId, code, on, qtyMilli: tooManyMilli },
      { receipt, restMilli: tooManyMilli, because: 'it was wrong' },
    )
    entryId = value(db, 'SELECT MAX(entry_id) FROM stock_moves WHERE receipt_id = ?', id)
    update(db, 'stock_moves', id, { entry_id: entryId })
  })
  return entryId
}
