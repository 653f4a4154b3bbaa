/** How much cash there was at earlier dates, counted back from the present balances. */
import { dayFrom, listFrom } from '../../input'
import { everyAccount } from '../accounts'
import { type Books, value } from '../books'
import { sumOf } from '../money'
import { LAST_DATE } from '../ranges'
import { accountTotals } from '../totals'
import { type TrialBalanceReport, trialBalanceOf } from './reports'

interface CashHistory {
  /** From every entry in the books, whatever its date. */
  trialBalance: TrialBalanceReport
  /** The cash at each date asked for, in the same order. */
  cash: number[]
}

/** More than the days of two years, and still soon counted. */
const DATES_MAX = 1000

/**
 * The cash at some dates, the earliest first, together with the trial balance. All lines are summed once. Each earlier
 * date then needs only the few lines between it and the next, in place of another sum from the first day of the books.
 */
export function cashHistory(db: Books, { dates }: { dates: string[] }): CashHistory {
  const given = listFrom(dates, `Say for which dates, ${DATES_MAX} at most`, 1, DATES_MAX)
  const asked = given.map((date) => dayFrom(date, 'A date must be YYYY-MM-DD'))
  if (asked.some((date, place) => date < (asked[place - 1] ?? date))) throw new Error('Name the earliest date first')
  const totals = accountTotals(db, {})
  const ids = cashAccountIds(db)
  let cash = sumOf(totals, ({ id, balance }) => (ids.includes(id) ? balance : 0))
  let until = LAST_DATE
  const backwards = asked.toReversed().map((date) => {
    cash -= moved(db, ids, date, until)
    until = date
    return cash
  })
  return { trialBalance: trialBalanceOf(totals), cash: backwards.reverse() }
}

/** The accounts that are marked as money. Where none is, 1000 and 1010: the cash accounts of the usual chart. */
function cashAccountIds(db: Books): number[] {
  const accounts = everyAccount(db)
  const marked = accounts.filter((account) => account.cash_like)
  const found = marked.length ? marked : accounts.filter(({ code }) => code === '1000' || code === '1010')
  return found.map(({ id }) => id)
}

/** The combined movement of some accounts after one date and through another. */
const moved = (db: Books, accountIds: number[], after: string, through: string): number =>
  value(
    db,
    `SELECT SUM(debit_cents - credit_cents) FROM journal_lines
     WHERE account_id IN (SELECT value FROM json_each(?)) AND dated > ? AND dated <= ?`,
    JSON.stringify(accountIds),
    after,
    through,
  ) ?? 0
