/** What pay runs take out of the bank, as the bank's statement shows it. */
import { groupedBy } from '../grouping'
import { type Books, rows, value } from '../ledger/books'
import { sumOf } from '../ledger/money'
import type { PayRun } from './pay-runs'
import { getPayRun, type PayRunView } from './run-view'

export interface PaidOut extends Pick<PayRun, 'id' | 'payDate' | 'entryId'> {
  /** The account that it was paid from; null as long as the run is a draft. */
  accountId: number | null
  total: number
  /** The single payments in which the bank may show the total. */
  parts: number[]
  /** The names of those who were paid. */
  people: string
}

/** The pay runs, drafts included, whose pay date is at most `daysApart` days from one of the days. */
export const paidOutNear = (db: Books, days: string[], daysApart: number): PaidOut[] =>
  rows<{ id: number }>(
    db,
    `SELECT id FROM pay_runs r
     WHERE status <> 'void' AND EXISTS (SELECT 1 FROM json_each(?) WHERE ABS(julianday(value) - julianday(pay_date)) <= ?)
     ORDER BY pay_date, id`,
    JSON.stringify(days),
    daysApart,
  )
    .map(({ id }) => getPayRun(db, id))
    .map((run) => ({
      id: run.id,
      payDate: run.payDate,
      entryId: run.entryId,
      accountId: value<number>(
        db,
        'SELECT account_id FROM journal_lines WHERE entry_id = ? AND credit_cents = ? ORDER BY id LIMIT 1',
        run.entryId,
        run.totals.cash,
      ),
      total: run.totals.cash,
      parts: partsOf(run),
      people: run.lines.map(({ worker }) => worker.name).join(' '),
    }))

/** A payment for each person, or one for all wages together, and one for the taxes that a provider collects. */
function partsOf({ lines, totals }: PayRunView): number[] {
  const people = [...groupedBy(lines, ({ workerId }) => workerId).values()]
  const wages = people.map((theirs) => sumOf(theirs, ({ net }) => net))
  return [...wages, ...(people.length > 1 ? [totals.net] : []), totals.cash - totals.net].filter(
    (part) => part > 0 && part < totals.cash,
  )
}
