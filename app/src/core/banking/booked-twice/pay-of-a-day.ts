/** Finds pay that was recorded for one day in both ways: as a pay run, and as its provider reports it. */
import { groupedBy } from '../../grouping'
import type { Books } from '../../ledger/books'
import type { Source } from '../../ledger/sources'
import { dayNumber } from '../matching/movements'
import { equalMoney } from './equal-money'
import type { Later } from './payments'
import { asOne, type Moved, mayGiveWay, movedBy } from './recorded'

const PAY: string[] = ['payroll', 'payroll-import'] satisfies Source[]

/**
 * For pay, what was recorded in the other way for the same day, unless the bank tells of all that. Late hours are paid on
 * a run of their own, which the provider reports together with the others.
 */
export function payOfThatDay(db: Books, { lines }: Later, isFree: (earlier: Moved) => boolean): Moved[] {
  const [later] = lines
  if (!PAY.includes(later.source)) return []
  const { date } = later
  const which = 'e.entry_date = @date AND e.source IN (SELECT value FROM json_each(@pay))'
  const recorded = movedBy(db, which, { date, pay: JSON.stringify(PAY) })
  const before = recorded.filter((each) => isFree(each) && mayGiveWay(each, later))
  const earlier = [...groupedBy(before, ({ id }) => id).values()].map((own) => asOne(own[0], own))
  const equal = equalMoney(db, [...earlier, asOne(later, lines)])
  const day = dayNumber(date)
  return [...equal.values()].some(({ isTooMuch }) => isTooMuch(day, day)) ? earlier : []
}
