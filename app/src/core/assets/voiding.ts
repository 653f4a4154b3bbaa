/** Takes an asset that was recorded by mistake off the register, as if it had never been there. */
import { laterOf } from '../dates'
import { type Books, rows, transact, update } from '../ledger/books'
import { reversalOf, reverseEntry } from '../ledger/journal'
import { mendingDay } from '../ledger/open-period'
import { stemsFrom } from '../ledger/replacements'
import { checkHeld, existingAsset } from './assets'

/**
 * Takes back the asset's depreciation. Nothing becomes a loss, since the purchase stays in the books: the asset can be
 * recorded anew. Where its first day is closed, it stays on the register of the days before today.
 */
export function voidAsset(db: Books, { id }: { id: number }): true {
  const asset = existingAsset(db, id)
  checkHeld(asset)
  const on = mendingDay(db, asset.acquired_date)
  const posted = rows<{ entry_id: number; entry_date: string }>(
    db,
    `SELECT entry_id, entry_date FROM depreciation_posts JOIN journal_entries e ON e.id = entry_id
     WHERE asset_id = ? AND ${stemsFrom('e', 'depreciation')} ORDER BY period_end`,
    id,
  )
  return transact(db, () => {
    for (const { entry_id, entry_date } of posted) {
      if (reversalOf(db, entry_id) !== null) continue
      reverseEntry(db, entry_id, { date: laterOf(on, entry_date), memo: `Recorded by mistake, ${asset.name}` })
    }
    update(db, 'fixed_assets', id, { voided_on: on })
    return true
  })
}
