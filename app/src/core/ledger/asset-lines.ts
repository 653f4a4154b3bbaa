/**
 * The journal lines by which assets go out of the books or come in together with their depreciation: when they are sold
 * or scrapped, and in opening balances. Such an entry moves accumulated depreciation, but charges none.
 */
import { type Books, rows } from './books'
import { endsOf, type Period } from './ranges'
import { withReversals } from './replacements'

export interface AssetLine {
  entry_id: number
  account_id: number
  /** Debits less credits. */
  moved: number
}

/**
 * The lines of a period's disposals, of the entries that reversed them, and of entries that move one of the accounts
 * for accumulated depreciation without any income or expense.
 */
export function assetLines(db: Books, period: Period, accumulated: number[]): AssetLine[] {
  const [from, to] = endsOf(period)
  return rows(
    db,
    `WITH RECURSIVE ${withReversals('disposal', 'disposal')}, uncharged (id) AS (
       SELECT id FROM disposal
       UNION
       SELECT entry_id FROM journal_lines d
       WHERE account_id IN (SELECT value FROM json_each(@accumulated)) AND dated BETWEEN @from AND @to
         AND NOT EXISTS (SELECT 1 FROM journal_lines l JOIN accounts a ON a.id = l.account_id
                         WHERE l.entry_id = d.entry_id AND a.type IN ('revenue', 'expense'))
     )
     SELECT l.entry_id, l.account_id, SUM(l.debit_cents - l.credit_cents) AS moved
     FROM uncharged CROSS JOIN journal_lines l ON l.entry_id = uncharged.id
     WHERE l.dated BETWEEN @from AND @to GROUP BY l.entry_id, l.account_id`,
    { from, to, accumulated: JSON.stringify(accumulated) },
  )
}
