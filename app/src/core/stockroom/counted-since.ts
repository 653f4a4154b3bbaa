/**
 * Finds goods that were counted after the date of a document. The count says what was there, so a bill or an invoice
 * that comes later, with an earlier date, may add or take off the same goods a second time.
 */
import { textOf } from '../input'
import { type Books, rows } from '../ledger/books'
import { itemByCode } from './items'
import { IS_TRANSFER } from './moves'

export interface DatedGoods {
  date: string
  /** The ids of the items, or their codes. */
  items: (number | string | null | undefined)[]
}

const SECOND_TIME = {
  bill: 'If these were on the shelf by then, the bill adds them a second time',
  invoice: 'If these had left by then, the invoice takes them off a second time',
}

/** A sentence for each item that was counted after the document's date. */
export function countedSince(db: Books, document: keyof typeof SECOND_TIME, { date, items }: DatedGoods): string[] {
  const ids = items.map((item) => (typeof item === 'number' ? item : itemByCode(db, textOf(item))?.id))
  return rows<{ code: string; on: string }>(
    db,
    `SELECT i.code, MIN(m.moved_on) AS "on" FROM items i JOIN stock_moves m ON m.item_id = i.id
     WHERE i.id IN (SELECT value FROM json_each(?)) AND i.tracked = 1 AND m.moved_on > ? AND m.kind = 'adjust'
       AND m.qty_milli <> 0 AND m.build_id IS NULL AND NOT ${IS_TRANSFER}
     GROUP BY i.id ORDER BY i.code`,
    JSON.stringify(ids),
    date,
  ).map(
    ({ code, on }) => `${code} was counted on ${on}. ${SECOND_TIME[document]}, and ${code} has to be counted again.`,
  )
}
