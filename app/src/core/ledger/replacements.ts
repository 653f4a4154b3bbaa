/**
 * What becomes of a thing whose entry is taken back or corrected, such as a pay run. The journal alone decides, so it makes
 * no difference where that was done, nor when.
 */
import { type Books, change } from './books'
import { followers } from './schema'

/**
 * Brings the rows that follow an entry in step with the journal: they go on with the entry that replaces theirs, and those
 * that stand for it are void once it is reversed.
 */
export function followEntries(db: Books): void {
  for (const { table, isVoidWithIt } of followers(db)) {
    const goOn = `UPDATE ${table}
      SET ${isVoidWithIt ? "status = 'posted'," : ''} entry_id = (SELECT MIN(id) FROM journal_entries WHERE replaces = entry_id)
      WHERE EXISTS (SELECT 1 FROM journal_entries WHERE replaces = entry_id)`
    // An entry may have been corrected more than once.
    while (change(db, goOn) > 0);
    if (!isVoidWithIt) continue
    change(
      db,
      `UPDATE ${table} SET status = 'void'
       WHERE status = 'posted' AND EXISTS (SELECT 1 FROM journal_entries WHERE reverses_id = entry_id)`,
    )
  }
}

/**
 * Finds what entries stand in place of where nothing says so, as in books from before that was kept. A correction has always
 * been two entries: the reversal, with these words in its memo, and then what should have been.
 */
export const nameReplacements = (db: Books): number =>
  change(
    db,
    `UPDATE journal_entries AS e SET replaces = wrong.id
     FROM journal_entries reversal JOIN journal_entries wrong ON wrong.id = reversal.reverses_id
     WHERE reversal.reverses_id IS NOT NULL AND reversal.memo LIKE 'Correction of entry %' AND e.id = reversal.id + 1
       AND e.reverses_id IS NULL AND e.replaces IS NULL AND e.source IN (wrong.source, 'accountant')`,
  )
