/**
 * Reads from the journal how far an asset is depreciated, and when it was disposed of. What its entries have been
 * corrected to counts, and what was reversed does not, each from its own day on.
 */
import { withMending } from '../ledger/replacements'

/**
 * The depreciation of an asset `f` through @asOf, in SQL. What came with the opening balances has no entry, and one that
 * was posted by hand may be for other assets too: of these, the amount of each month counts.
 * The signs `+` keep SQLite from reading every line of the account for each entry.
 */
export const ACCUMULATED = `(
  WITH RECURSIVE ${withMending('SELECT entry_id FROM depreciation_posts WHERE asset_id = f.id AND entry_id IS NOT NULL AND NOT by_hand')}
  SELECT IFNULL(SUM(credit_cents - debit_cents), 0) + IFNULL((
    SELECT SUM(amount_cents) FROM depreciation_posts p LEFT JOIN journal_entries e ON e.id = entry_id
    WHERE asset_id = f.id AND (by_hand OR entry_id IS NULL) AND IFNULL(entry_date, period_end) <= @asOf
      AND NOT EXISTS (SELECT 1 FROM journal_entries WHERE reverses_id = p.entry_id AND entry_date <= @asOf)), 0)
  FROM posted CROSS JOIN journal_lines l ON l.entry_id = posted.id
  WHERE +account_id = f.accum_account_id AND +dated <= @asOf)`

/** The day on which an asset `f` left the books, in SQL; null if they have it on `day`. */
export const leftOn = (f: string, day: string): string => `(
  WITH RECURSIVE ${withMending(`
    SELECT ${f}.disposal_entry_id WHERE ${f}.disposal_entry_id IS NOT NULL
    UNION SELECT value FROM json_each(${f}.earlier_disposals)`)}
  SELECT MAX(dated) FILTER (WHERE credit_cents > 0) FROM posted CROSS JOIN journal_lines l ON l.entry_id = posted.id
  WHERE +account_id = ${f}.asset_account_id AND +dated <= ${day} HAVING SUM(credit_cents - debit_cents) > 0)`
