/** Whether a payment has a day that cannot be: nobody pays once the money has moved. */
import { type Books, value } from '../../ledger/books'
import { firstOpenDay, getPostCeiling } from '../../ledger/open-period'
import type { Source } from '../../ledger/sources'

/**
 * These keep their day. Taxes on wages go by the pay day, and providers collect the money before it. The register of
 * fixed assets has the day of a sale.
 */
const KEEP_THEIR_DAY: string[] = ['payroll', 'payroll-import', 'disposal'] satisfies Source[]

interface Later {
  date: string
  source: string
}

/**
 * The day to which an entry moves if earlier ones have the same money: that on which the money has moved, or the first
 * open one after it. Null if the entry is not dated later.
 */
export function movingDay(db: Books, { date, source }: Later, earlierIds: number[]): string | null {
  // The payment itself is in the file that the owner kept, and could not follow.
  if (KEEP_THEIR_DAY.includes(source) || getPostCeiling(db)) return null
  const moved = movedOn(db, earlierIds)
  const day = moved && firstOpenDay(db, moved)
  return day && day < date ? day : null
}

/** The day on which the bank has shown the money, or else the one that the earlier entries have. */
const movedOn = (db: Books, earlierIds: number[]): string | null =>
  value(
    db,
    `WITH earlier (id) AS (SELECT value FROM json_each(@ids))
     SELECT IFNULL(
       (SELECT MIN(txn_date) FROM bank_rows
        WHERE same_row_id IS NULL AND (
          entry_id IN earlier OR id IN (SELECT row_id FROM matched_entries WHERE entry_id IN earlier))),
       (SELECT MIN(entry_date) FROM journal_entries WHERE id IN earlier))`,
    { ids: JSON.stringify(earlierIds) },
  )
