/** Finds the months that can be closed next. */
import { addDays, monthEnd as endOf, today } from '../dates'
import { textOf } from '../input'
import { type Books, value } from '../ledger/books'
import { getLockDate } from '../ledger/open-period'
import { firstMoney } from '../ledger/totals'
import { outdatedYears } from './year-end'

/** The last day of a month, which may be given as any date in it. */
export function monthEnd(month: string): string {
  const end = endOf(textOf(month).slice(0, 7))
  if (end === null) throw new Error(`Not a month: ${month}`)
  return end
}

interface CloseOptions {
  /** Closed years whose profit is not all in equity, with their closing entries. */
  outdatedYears: ReturnType<typeof outdatedYears>
  /** The ends of the months that can be closed, the oldest first, since months are closed in order. */
  months: string[]
  /** The end of last month. */
  suggested: string
  /** The date up to which the books are closed; null when nothing is. */
  lock: string | null
  next: string | null
}

export function closeOptions(db: Books, day = today()): CloseOptions {
  const months = closableMonths(db, day)
  return {
    months,
    suggested: lastMonthEnd(day),
    lock: getLockDate(db),
    next: months[0] ?? null,
    outdatedYears: outdatedYears(db),
  }
}

const MONTHS_MAX = 24

/**
 * The ends of the latest open months with entries, and of all since the books have money. One without entries may be the next to
 * be entered, and would be closed with the one after it. Before its last day, the current month is left out, since closing it
 * would refuse the entries still to come.
 */
function closableMonths(db: Books, day: string): string[] {
  const [last, lock] = [lastMonthEnd(day), getLockDate(db) ?? '']
  const begun = firstMoney(db) ?? last
  const hasEntries = (end: string) =>
    value(
      db,
      'SELECT 1 FROM journal_entries WHERE entry_date BETWEEN ? AND ? LIMIT 1',
      `${end.slice(0, 7)}-01`,
      end,
    ) !== null
  const first = value<string>(db, 'SELECT MIN(entry_date) FROM journal_entries') ?? last
  const months = monthEnd(day) === day && hasEntries(day) ? [day, last] : [last]
  for (
    let end = lastMonthEnd(last);
    end >= first && end > lock && months.length < MONTHS_MAX;
    end = lastMonthEnd(end)
  ) {
    if (end >= begun || hasEntries(end)) months.push(end)
  }
  return months.filter((end) => end > lock).reverse()
}

/** The end of the month before that of a day. */
const lastMonthEnd = (day: string): string => addDays(`${day.slice(0, 7)}-01`, -1)
