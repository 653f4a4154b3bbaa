/** Finds what was earned and spent before the books began, where unpaid invoices and bills have brought it along. */
import { toldBalances } from '../../banking/matching/opening-entries'
import { everyAccount, isIncome } from '../../ledger/accounts'
import type { Books } from '../../ledger/books'
import { sumOf } from '../../ledger/money'
import { openedOn } from '../../ledger/opening-balances'
import { accountTotals, firstMoney } from '../../ledger/totals'
import type { ClosingPeriod } from './check'

/**
 * The day on which the books had their first money, if that was there before, and the profit that they have by then in its year.
 * That of earlier years is the owner's already.
 */
export function earnedBefore(db: Books, { after, through }: ClosingPeriod): { date: string; cents: number } | null {
  const date = firstMoney(db)
  // What came over from another program is no income, and what is closed stays.
  if (!date || date <= after || date > through || openedOn(db) || !hadMoney(db)) return null
  const totals = accountTotals(db, { from: `${date.slice(0, 4)}-01-01`, to: date }).filter(isIncome)
  return totals.some(({ balance }) => balance) ? { date, cents: 0 - sumOf(totals, ({ balance }) => balance) } : null
}

/** Whether a bank had money before the first file of an account. A new business has earned nothing until then. */
const hadMoney = (db: Books): boolean => everyAccount(db).some(({ id }) => toldBalances(db, id)[0]?.cents)
