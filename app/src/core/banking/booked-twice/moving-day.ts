/** Whether a payment has a day that cannot be: nobody pays once the money has moved. */
import { compareDates } from '../../dates'
import type { Books } from '../../ledger/books'
import { firstOpenDay, getPostCeiling } from '../../ledger/open-period'
import type { Source } from '../../ledger/sources'
import type { Moved } from './payments'

/**
 * These keep their day. Taxes on wages go by the pay day, and providers collect the money before it. The register of
 * fixed assets has the day of a sale.
 */
const KEEP_THEIR_DAY: string[] = ['payroll', 'payroll-import', 'disposal'] satisfies Source[]

/**
 * The day to which an entry moves if earlier ones have the same money: that on which the bank has shown the money, or else
 * the one that they have, or the first open day after it. Null if the entry is not dated later.
 */
export function movingDay(db: Books, { date, source }: Moved, earlier: Moved[]): string | null {
  // The payment itself is in the file that the owner kept, and could not follow.
  if (KEEP_THEIR_DAY.includes(source) || getPostCeiling(db)) return null
  const shown = earlier.flatMap(({ shownOn }) => shownOn ?? [])
  const [moved = date] = (shown.length ? shown : earlier.map((each) => each.date)).sort(compareDates)
  const day = firstOpenDay(db, moved)
  return day < date ? day : null
}
