/** Finds what was earned and spent before the books began, where unpaid invoices and bills have brought it along. */
import { isIncome } from '../../ledger/accounts'
import { type Books, value } from '../../ledger/books'
import { sumOf } from '../../ledger/money'
import { openedOn } from '../../ledger/opening-balances'
import { accountIfAny } from '../../ledger/own-accounts'
import { accountTotals, firstMoney } from '../../ledger/totals'
import type { ClosingPeriod } from './check'

/**
 * The day on which the books had their first money, if that was there before, and the profit that they have by then in its year.
 * That of earlier years is the owner's already.
 */
export function earnedBefore(db: Books, { after, through }: ClosingPeriod): { date: string; cents: number } | null {
  const date = firstMoney(db)
  // What came over from another program is no income, and what is closed stays.
  if (!date || date <= after || date > through || openedOn(db) || !isOpening(db, date) || isRun(db, date)) return null
  const totals = accountTotals(db, { from: `${date.slice(0, 4)}-01-01`, to: date }).filter(isIncome)
  return totals.some(({ balance }) => balance) ? { date, cents: 0 - sumOf(totals, ({ balance }) => balance) } : null
}

/** Whether money of the first day was the owner's before. */
const isOpening = (db: Books, date: string): boolean =>
  value(
    db,
    `SELECT 1 FROM journal_lines o JOIN journal_lines l ON l.entry_id = o.entry_id JOIN accounts a ON a.id = l.account_id
     WHERE o.account_id = ? AND o.dated = ? AND a.cash_like = 1 LIMIT 1`,
    accountIfAny(db, 'capital')?.id ?? 0,
    date,
  ) !== null

/** Whether anything but documents had been entered by then: a business that was at work in these books has earned that here. */
const isRun = (db: Books, date: string): boolean =>
  value(
    db,
    `SELECT 1 FROM journal_entries e JOIN journal_lines l ON l.entry_id = e.id JOIN accounts a ON a.id = account_id
     WHERE entry_date <= ? AND a.type IN ('revenue', 'expense') AND source NOT IN ('invoice', 'bill', 'cogs', 'reversal')
     LIMIT 1`,
    date,
  ) !== null
