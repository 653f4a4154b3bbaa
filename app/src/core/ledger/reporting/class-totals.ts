/** The totals of every account by class, from which the reports with a column for each class are made. */
import { everyAccount } from '../accounts'
import { type Books, rows } from '../books'
import { type ClassRow, classFamily, withDepth } from '../classes'
import { endsOf, type Period } from '../ranges'
import { type AccountTotal, CLOSING_ENTRIES, withBalances } from '../totals'

interface ClassTotals {
  /** The account totals of some classes together; null among the ids stands for what carries no class. */
  of(classIds: (number | null)[]): AccountTotal[]
  has(classIds: number[]): boolean
}

export function classTotals(db: Books, period: Period, closing: 'before closing' | 'as posted'): ClassTotals {
  const sums = rows<{ class_id: number | null; account_id: number; balance: number }>(
    db,
    `${CLOSING_ENTRIES}
     SELECT l.class_id, l.account_id, SUM(l.debit_cents - l.credit_cents) AS balance
     FROM journal_entries e CROSS JOIN journal_lines l ON l.entry_id = e.id
     WHERE e.entry_date BETWEEN ? AND ? AND (? OR e.id NOT IN closing)
     GROUP BY l.class_id, l.account_id`,
    ...endsOf(period),
    closing === 'as posted' ? 1 : 0,
  )
  const accounts = everyAccount(db)
  return {
    of(classIds) {
      const balances = new Map<number, number>()
      for (const { class_id, account_id, balance } of sums) {
        if (classIds.includes(class_id)) balances.set(account_id, (balances.get(account_id) ?? 0) + balance)
      }
      return withBalances(accounts, balances)
    },
    has: (classIds) => sums.some(({ class_id }) => class_id !== null && classIds.includes(class_id)),
  }
}

export interface ColumnOptions {
  includeArchived?: boolean | null
  /** Adds each class to its topmost parent, in place of a column of its own. */
  rollUp?: boolean | null
}

/**
 * The classes that get a column, each with the ids that add up in it. An archived class gets one as long as lines carry
 * it: without them the report would not add up to the whole.
 */
export function classColumns(db: Books, totals: ClassTotals, { includeArchived, rollUp }: ColumnOptions) {
  const found = rows<ClassRow>(db, 'SELECT * FROM classes ORDER BY code')
    .filter(({ parent_id }) => !rollUp || parent_id === null)
    .map((each) => ({ ...each, ids: rollUp ? classFamily(db, each.id) : [each.id] }))
    .filter(({ archived_at, ids }) => includeArchived || !archived_at || totals.has(ids))
  return withDepth(found).map(({ id, code, name, depth, ids }) => ({ classId: id, code, name, depth, ids }))
}
