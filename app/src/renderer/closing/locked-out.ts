/**
 * Warns of recurring transactions, pay runs, depreciation and rows from the bank that are not posted. After closing,
 * they could not be posted with their own date.
 */
import { sumOf } from '../../core/ledger/money'
import { addDays, api, counted, isAccountantsCopy, type Markup, mayAsk, money, type ScreenKey } from '../frame'
import { warning } from './unfinished'

interface Closing {
  through: string
  lockDate: string | null
}

/** Returns a warning for each kind. They do not prevent closing. */
export async function lockedOut({ through: asOf, lockDate }: Closing): Promise<Markup[]> {
  const [recurring, payRuns, depreciation, banked] = await Promise.all([
    mayAsk('recurring:post') ? api('recurring:due', { asOf }) : [],
    // In an accountant's copy nobody can post pay.
    mayAsk('payrun:waiting') && !isAccountantsCopy() ? api('payrun:waiting', { through: asOf }) : 0,
    mayAsk('assets:depreciate') ? api('assets:due', { asOf }) : [],
    mayAsk('import:post') ? api('import:queue', { from: lockDate && addDays(lockDate, 1), to: asOf }) : null,
  ])
  const isOpen = (date: string) => !lockDate || date > lockDate
  const items = recurring.filter(({ dueDate }) => isOpen(dueDate))
  const waiting = banked?.waiting ?? 0
  const months = depreciation.filter(({ periodEnd }) => isOpen(periodEnd))
  return [
    items.length > 0 &&
      late(counted(items.length, 'recurring item'), dueBy(sumOf(items, ({ amountCents }) => amountCents)), 'recurring'),
    payRuns > 0 &&
      late(
        counted(payRuns, 'pay run'),
        'Pay that leaves the bank by then belongs in this period. Post it first.',
        'payroll',
      ),
    months.length > 0 &&
      late(
        `${counted(months.length, 'month')} of depreciation`,
        dueBy(sumOf(months, ({ amount }) => amount)),
        'assets',
      ),
    waiting > 0 &&
      late(
        counted(waiting, 'row from the bank', 'rows from the bank'),
        'Review them first, or they can only be dated after this period.',
        'banking',
      ),
  ].filter((each) => each !== false)
}

const dueBy = (cents: number): string =>
  `${money(cents)} is due by then and not posted. Post it first, or it can only be dated after this period.`

const late = (what: string, why: string, screen: ScreenKey): Markup =>
  warning(`${what} would be locked out`, screen, [why])
