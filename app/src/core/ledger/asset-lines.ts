/**
 * The journal lines by which assets go out of the books or come in together with their depreciation: when they are sold
 * or scrapped, and in opening balances. Such an entry moves accumulated depreciation, but charges none.
 */
import { type Books, rows } from './books'
import { accountIfAny } from './own-accounts'
import { endsOf, type Period } from './ranges'
import { withMending } from './replacements'

export interface AssetLine {
  entry_id: number
  account_id: number
  /** Debits less credits. */
  moved: number
}

interface AssetAccounts {
  /** The accounts for what assets cost. */
  invested: number[]
  accumulated: number[]
}

/** The accounts for assets to which the program has posted depreciation. */
export const wornAccounts = (db: Books): Set<number> =>
  new Set(
    rows<{ id: number }>(
      db,
      `SELECT DISTINCT a.id
       FROM journal_entries e CROSS JOIN journal_lines l ON l.entry_id = e.id CROSS JOIN accounts a ON a.id = account_id
       WHERE source = 'depreciation' AND type = 'asset'`,
    ).map(({ id }) => id),
  )

/**
 * SQL for the expense accounts that depreciation is charged to: those of the entries that hold nothing but an expense
 * and accumulated depreciation. One that came with the opening balances may have no such entry yet, and is known by its
 * purpose or its name.
 */
const CHARGED = `SELECT id FROM accounts WHERE type = 'expense' AND (code = @expense OR name LIKE '%depreciation%')
  UNION
  SELECT x.account_id
  FROM (SELECT DISTINCT entry_id FROM journal_lines WHERE account_id IN (SELECT value FROM json_each(@accumulated))) d
    JOIN journal_lines x ON x.entry_id = d.entry_id JOIN accounts a ON a.id = x.account_id
  WHERE type = 'expense' AND NOT EXISTS (
    SELECT 1 FROM journal_lines o JOIN accounts b ON b.id = o.account_id
    WHERE o.entry_id = d.entry_id AND b.type <> 'expense'
      AND b.id NOT IN (SELECT value FROM json_each(@accumulated)))`

const DISPOSALS = "SELECT id FROM journal_entries WHERE source = 'disposal'"

/**
 * The lines of a period's disposals, of the entries that reversed or replaced them, and of other entries that move both
 * an asset and accumulated depreciation. Opening balances in the middle of a year hold its income and expenses too. Of
 * these, only the depreciation that was charged counts: it is taken off what had accumulated.
 */
export function assetLines(db: Books, period: Period, { invested, accumulated }: AssetAccounts): AssetLine[] {
  const [from, to] = endsOf(period)
  return rows(
    db,
    `WITH RECURSIVE ${withMending(DISPOSALS, 'disposal')}, uncharged (id) AS (
       SELECT id FROM disposal
       UNION
       SELECT entry_id FROM journal_lines d
       WHERE account_id IN (SELECT value FROM json_each(@accumulated)) AND dated BETWEEN @from AND @to
         AND EXISTS (SELECT 1 FROM journal_lines
                     WHERE entry_id = d.entry_id AND account_id IN (SELECT value FROM json_each(@invested)))
     ), charged (id) AS (${CHARGED})
     SELECT l.entry_id, SUM(l.debit_cents - l.credit_cents) AS moved,
       IIF(a.id IN charged AND l.entry_id NOT IN disposal, @accumulated ->> 0, a.id) AS account_id
     FROM uncharged CROSS JOIN journal_lines l ON l.entry_id = uncharged.id JOIN accounts a ON a.id = l.account_id
     WHERE l.dated BETWEEN @from AND @to
       AND (a.type NOT IN ('revenue', 'expense') OR a.id IN charged OR l.entry_id IN disposal)
     GROUP BY l.entry_id, a.id`,
    {
      from,
      to,
      invested: JSON.stringify(invested),
      accumulated: JSON.stringify(accumulated),
      expense: accountIfAny(db, 'depreciation')?.code ?? null,
    },
  )
}
