/**
 * The journal lines by which assets go out of the books or come in together with their depreciation: when they are sold
 * or scrapped, and in opening balances. Such an entry moves accumulated depreciation, but charges none.
 */
import { OPENING_MEMO } from './account-changing'
import { type Books, rows } from './books'
import { endsOf, type Period } from './ranges'
import { withReversals } from './replacements'

export interface AssetLine {
  entry_id: number
  account_id: number
  /** Debits less credits. */
  moved: number
}

export interface DepreciationAccounts {
  accumulated: number[]
  /** The account that depreciation is charged to. */
  expense: number | undefined
}

/**
 * The lines of a period's disposals, of the entries that reversed them, and of entries that move one of the accounts
 * for accumulated depreciation without any income or expense. If another program's balances came over in the middle of
 * a year, their entry has its income and expenses too. Of these, only the depreciation that was charged counts: it is
 * taken off what had accumulated.
 */
export function assetLines(db: Books, period: Period, { accumulated, expense }: DepreciationAccounts): AssetLine[] {
  const [from, to] = endsOf(period)
  const isOpening = "(e.source = 'import' AND e.memo LIKE @opening || '%')"
  return rows(
    db,
    `WITH RECURSIVE ${withReversals('disposal', 'disposal')}, uncharged (id) AS (
       SELECT id FROM disposal
       UNION
       SELECT e.id FROM journal_lines d JOIN journal_entries e ON e.id = d.entry_id
       WHERE account_id IN (SELECT value FROM json_each(@accumulated)) AND dated BETWEEN @from AND @to
         AND (${isOpening} OR NOT EXISTS (
           SELECT 1 FROM journal_lines l JOIN accounts a ON a.id = l.account_id
           WHERE l.entry_id = e.id AND a.type IN ('revenue', 'expense')))
     )
     SELECT l.entry_id, IIF(${isOpening} AND a.id = @expense, @accumulated ->> 0, a.id) AS account_id,
       SUM(l.debit_cents - l.credit_cents) AS moved
     FROM uncharged CROSS JOIN journal_entries e ON e.id = uncharged.id CROSS JOIN journal_lines l ON l.entry_id = e.id
       JOIN accounts a ON a.id = l.account_id
     WHERE l.dated BETWEEN @from AND @to
       AND (NOT ${isOpening} OR a.id = @expense OR a.type NOT IN ('revenue', 'expense'))
     GROUP BY l.entry_id, a.id`,
    { from, to, accumulated: JSON.stringify(accumulated), expense: expense ?? null, opening: OPENING_MEMO },
  )
}
