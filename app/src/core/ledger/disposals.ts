/**
 * The journal lines of assets that were sold or scrapped. Such an entry takes the asset's cost and depreciation out of
 * the books and leaves a gain or a loss, but only the price moved any money.
 */
import { type Books, rows } from './books'
import { endsOf, type Period } from './ranges'

export interface DisposalLine {
  entry_id: number
  account_id: number
  /** Debits less credits. */
  moved: number
}

/** The lines of a period's disposals, and of the entries that reversed them. */
export const disposalLines = (db: Books, period: Period): DisposalLine[] =>
  rows(
    db,
    `WITH RECURSIVE disposal (id) AS (
       SELECT id FROM journal_entries WHERE source = 'disposal'
       UNION
       SELECT e.id FROM disposal JOIN journal_entries e ON e.reverses_id = disposal.id
     )
     SELECT l.entry_id, l.account_id, SUM(l.debit_cents - l.credit_cents) AS moved
     FROM disposal CROSS JOIN journal_lines l ON l.entry_id = disposal.id
     WHERE l.dated BETWEEN ? AND ? GROUP BY l.entry_id, l.account_id`,
    ...endsOf(period),
  )
