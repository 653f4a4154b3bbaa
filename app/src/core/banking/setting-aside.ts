/** Sets aside together all waiting rows of which it is clear that the books have them already. */
import { type Books, transact } from '../ledger/books'
import { belongings, rowsBeforeOpening } from './belonging/belonging'
import { ignoreBankRow } from './deciding'
import { waitingDuplicates } from './duplicates/duplicates'
import { waitingRows } from './matching/movements'

/** Those from before the books began, if all that is known of them is that the opening balance may have their money. */
export const ignoreEarlyRows = (db: Books): { ignored: number } =>
  transact(db, () => {
    const early = rowsBeforeOpening(db).filter(
      ([{ id }, { typed }]) => !typed || belongings(db).get(id)?.kind === 'opening',
    )
    for (const [{ id: rowId }, { until }] of early) {
      ignoreBankRow(db, { rowId, reason: `In the opening balance of ${until}.` })
    }
    return { ignored: early.length }
  })

/** Those of which another row has told already, each as the same as that one. */
export function ignoreSameRows(db: Books): { ignored: number } {
  // The earliest first: where three files tell of one movement, the last row follows the first one, too.
  const twice = [...waitingDuplicates(db, waitingRows(db))].sort(([one], [other]) => one.id - other.id)
  return transact(db, () => {
    for (const [{ id: rowId }, { id: sameRowId }] of twice) ignoreBankRow(db, { rowId, sameRowId })
    return { ignored: twice.length }
  })
}
