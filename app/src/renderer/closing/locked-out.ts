/**
 * Warns of recurring transactions and depreciation that are due but not posted. After closing, they could only be
 * posted with a later date.
 */
import { sumOf } from '../../core/ledger/money'
import { api, button, counted, finding, html, leadsTo, type Markup, mayAsk, money } from '../frame'

interface Closing {
  through: string
  lockDate: string | null
}

/** Returns a warning for each kind. They do not prevent closing. */
export async function lockedOut({ through: asOf, lockDate }: Closing): Promise<Markup[]> {
  const [recurring, depreciation] = await Promise.all([
    mayAsk('recurring:post') ? api('recurring:due', { asOf }) : [],
    mayAsk('assets:depreciate') ? api('assets:due', { asOf }) : [],
  ])
  const isOpen = (date: string) => !lockDate || date > lockDate
  const items = recurring.filter(({ dueDate }) => isOpen(dueDate))
  const months = depreciation.filter(({ periodEnd }) => isOpen(periodEnd))
  return [
    ...(items.length
      ? [
          late(
            counted(items.length, 'recurring item'),
            sumOf(items, ({ amountCents }) => amountCents),
            'recurring',
          ),
        ]
      : []),
    ...(months.length
      ? [
          late(
            `${counted(months.length, 'month')} of depreciation`,
            sumOf(months, ({ amount }) => amount),
            'assets',
          ),
        ]
      : []),
  ]
}

const late = (what: string, cents: number, screen: 'recurring' | 'assets'): Markup =>
  finding(
    'medium',
    `${what} would be locked out`,
    html`<ul class="unfinished"><li>
      ${money(cents)} is due by then and not posted. Post it first, or it can only be dated after this period.
      ${button(`open ${screen}`, leadsTo(screen), 'sm')}
    </li></ul>`,
  )
