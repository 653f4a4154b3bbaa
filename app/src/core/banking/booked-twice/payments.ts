/** In which payments the bank may show an entry. Several of its lines may be one, and a pay run may be several. */
import { type Group, groupedBy } from '../../grouping'
import type { Books } from '../../ledger/books'
import type { Source } from '../../ledger/sources'
import { paidOutNear } from '../../payroll/pay/paid-out'
import { collectedFor } from '../matching/adding-up'
import { DAYS_APART, daysAround } from '../matching/movements'
import { asOne, type Moved, mayGiveWay, movedOn } from './recorded'

/** A later entry: its lines on accounts that hold money, and the payments in which the bank may show them. */
export interface Later {
  lines: Group<Moved>
  payments: Moved[]
}

export function paymentsIn(db: Books, lines: Group<Moved>): Moved[] {
  const ofAccount = [...groupedBy(lines, ({ accountId }) => accountId).values()]
  const sums = ofAccount.filter((own) => own.length > 1).map((own) => asOne(own[0], own))
  return [...sums, ...lines, ...wagesIn(db, lines[0])]
}

/** The parts in which a pay run may be paid: one for each person, for example, or what its provider seems to have taken. */
function wagesIn(db: Books, line: Moved): Moved[] {
  if (line.source !== ('payroll' satisfies Source)) return []
  const run = paidOutNear(db, [line.date], 0).find(({ entryId }) => entryId === line.id)
  if (!run) return []
  const paid = [...groupedBy(paidBefore(db, line), ({ date }) => date).values()]
  const collected = paid.map((ofDay) => collectedFor(run.total, ofDay.map(sizeOf))).find((parts) => parts.length)
  const others = collected?.filter((part) => !run.parts.includes(part)) ?? []
  return [...run.parts, ...others].map((part) => ({ ...line, amount: -part }))
}

const sizeOf = ({ amount }: Moved): number => Math.abs(amount)

/** What was paid from the account of a line in the days around it, and may have been recorded anew by its entry. */
const paidBefore = (db: Books, line: Moved): Moved[] =>
  movedOn(db, { accountId: line.accountId, ...daysAround([line], DAYS_APART) }, 'l.credit_cents > 0').filter((each) =>
    mayGiveWay(each, line),
  )
