/** Lists the recurring transactions that are due and neither posted nor skipped yet. */
import { compareText } from '../collation'
import { compareDates, daysBetween, today } from '../dates'
import { dayFrom } from '../input'
import { type Books, rows } from '../ledger/books'
import { listRecurring, type RecurringTemplate, scheduleOf } from './recurring'
import { nextOccurrence } from './schedule'

export interface DueItem {
  recurringId: number
  name: string
  kind: RecurringTemplate['kind']
  dueDate: string
  memo: string
  vendorName: string | null
  amountCents: number
  overdueDays: number
}

export interface DueRequest {
  asOf?: string | null
  /** How many dates of each template are checked at most. */
  limitPerTemplate?: number | null
}

const DATES_MAX = 24

/** All due dates up to a day that are neither posted nor skipped, the oldest first. */
export function dueList(db: Books, { asOf, limitPerTemplate }: DueRequest = {}): DueItem[] {
  const day = dayFrom(asOf ?? today(), 'A date is needed, as YYYY-MM-DD')
  return listRecurring(db, { includeInactive: false })
    .flatMap((template) =>
      dueDates(db, template, day, limitPerTemplate ?? DATES_MAX).map((dueDate) => ({
        recurringId: template.id,
        name: template.name,
        kind: template.kind,
        dueDate,
        memo: template.memo,
        vendorName: template.vendor_name,
        amountCents: template.amountCents,
        overdueDays: daysBetween(dueDate, day) ?? 0,
      })),
    )
    .sort((one, other) => compareDates(one.dueDate, other.dueDate) || compareText(one.name, other.name))
}

function dueDates(db: Books, template: RecurringTemplate, asOf: string, limit: number): string[] {
  const dealtWith = new Set(
    rows<{ due_date: string }>(
      db,
      'SELECT due_date FROM recurring_posts WHERE recurring_id = ? AND due_date >= ?',
      template.id,
      template.next_date,
    ).map(({ due_date }) => due_date),
  )
  const last = template.end_date && template.end_date < asOf ? template.end_date : asOf
  const dates: string[] = []
  let date = template.next_date
  for (let steps = 0; steps < limit && date <= last; steps++) {
    if (!dealtWith.has(date)) dates.push(date)
    date = nextOccurrence(date, scheduleOf(template))
  }
  return dates
}
