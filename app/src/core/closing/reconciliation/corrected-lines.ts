/** Keeps what a statement has settled, when the entry is corrected. */
import { type Books, change } from '../../ledger/books'

/**
 * Ticks a correction together with the entry that it corrects, if it leaves the account's money as it was: the statement
 * shows that money once. One that is dated after the statement waits for the next, as any entry does, and so does one
 * that takes back what a statement has settled.
 */
export const tickCorrection = (db: Books, mendingId: number): number =>
  change(
    db,
    `INSERT INTO cleared_lines (reconciliation_id, line_id)
     SELECT DISTINCT r.id, new.id
     FROM journal_entries e JOIN journal_entries back ON back.reverses_id = e.replaces
       JOIN journal_lines old ON old.entry_id = e.replaces JOIN cleared_lines ON line_id = old.id
       JOIN reconciliations r ON r.id = reconciliation_id AND statement_date >= MAX(e.entry_date, back.entry_date)
       JOIN journal_lines new ON new.entry_id IN (e.id, back.id) AND new.account_id = r.account_id
     WHERE e.id = ? AND NOT EXISTS (
       SELECT 1 FROM journal_lines l JOIN cleared_lines ON line_id = l.id
       WHERE l.entry_id IN (e.id, back.id) AND l.account_id = r.account_id) AND (
       SELECT SUM(debit_cents - credit_cents) FROM journal_lines
       WHERE entry_id IN (e.id, back.id) AND account_id = r.account_id) = 0`,
    mendingId,
  )
