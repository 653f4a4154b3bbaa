/** Finds assets that have left the books with depreciation that is about to be corrected. */
import { type Books, rows } from '../ledger/books'
import { existingEntry } from '../ledger/journal'
import { sumOf } from '../ledger/money'
import { LAST_DATE } from '../ledger/ranges'
import type { DraftCorrection, StaysBehind } from '../ledger/storage/schema'
import { leftOn } from './entries'

/** Says that the gain or the loss on an asset stays as it was, although its depreciation changes. */
export function soldBefore(db: Books, entryId: number, { lines }: DraftCorrection): StaysBehind[] {
  const sold = rows<{ name: string; accountId: number; date: string }>(
    db,
    `SELECT name, accum_account_id AS accountId, ${leftOn('f', `'${LAST_DATE}'`)} AS date FROM fixed_assets f
     WHERE id IN (SELECT asset_id FROM depreciation_posts WHERE entry_id = ?) AND date IS NOT NULL`,
    entryId,
  )
  if (!sold.length) return []
  const before = existingEntry(db, entryId).lines
  const on = (posted: DraftCorrection['lines'], accountId: number) =>
    sumOf(posted, (line) => (line.account_id === accountId ? line.credit_cents - line.debit_cents : 0))
  return sold
    .filter(({ accountId }) => on(before, accountId) !== on(lines, accountId))
    .map(({ name, date }) => ({
      message: `${name} was disposed of on ${date}, with the depreciation from before this change.`,
      detail: 'Reverse that entry in the journal, and dispose of it again: its gain or loss is another one now.',
    }))
}
