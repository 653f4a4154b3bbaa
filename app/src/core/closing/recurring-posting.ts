/** Dealing with what is due. Nothing is posted unless somebody asks for it, and then exactly once. */
import { dayFrom, textFrom } from '../input'
import { type Books, insert, type NamedValues, row, transact, update } from '../ledger/books'
import { postEntry } from '../ledger/journal'
import { enterBill } from '../purchasing/bill-entering'
import { createBill } from '../purchasing/bill-writing'
import { existingBill } from '../purchasing/bills'
import { existingRecurring, type OccurrenceRow, type RecurringTemplate, scheduleOf } from './recurring'
import { isByWeek, nextOccurrence } from './schedule'

/** One time that a template is due. */
export interface Occurrence {
  recurringId: number
  dueDate: string
}

const NO_DUE_DATE = 'A due date is needed, as YYYY-MM-DD'

export interface PostedOccurrence {
  entryId: number | null
  billId: number | null
  dueDate: string
  postedDate: string
}

interface Posting extends Occurrence {
  /** The day it was due when nobody says. */
  date?: string | null
  /** The account that takes what is owed for a bill. */
  apCode?: string | null
}

/** Posts the entry, or enters the bill. */
export function postOccurrence(db: Books, { recurringId, dueDate: due, date, apCode }: Posting): PostedOccurrence {
  const template = existingRecurring(db, recurringId)
  const dueDate = dayFrom(due, NO_DUE_DATE)
  const earlier = recordOf(db, template, dueDate)
  if (earlier?.skipped) throw new Error(`${template.name} for ${dueDate} was skipped. Nothing to post.`)
  if (earlier) throw new Error(`${template.name} for ${dueDate} has already been posted.`)
  const postedDate = date ?? dueDate

  return transact(db, () => {
    const billId = template.kind === 'bill' ? postAsBill(db, template, { dueDate, billDate: postedDate, apCode }) : null
    const entryId = billId === null ? postAsEntry(db, template, postedDate) : existingBill(db, billId).entry_id
    record(db, template, { due_date: dueDate, posted_date: postedDate, entry_id: entryId, bill_id: billId })
    return { entryId, billId, dueDate, postedDate }
  })
}

function postAsEntry(db: Books, { name, memo, payload }: RecurringTemplate, date: string): number {
  const lines = payload.lines.map((line) => ({ ...line, code: line.accountCode }))
  return postEntry(db, { date, memo: memo || name, lines }, { source: 'recurring' })
}

interface RecurringBill extends Pick<Posting, 'dueDate' | 'apCode'> {
  billDate: string
}

function postAsBill(db: Books, template: RecurringTemplate, { dueDate, billDate, apCode }: RecurringBill): number {
  const { name, memo, vendor_id: vendorId, frequency, payload } = template
  // The vendor sends one document after the other under the same number: its period tells them apart.
  const period = isByWeek(frequency) ? dueDate : dueDate.slice(0, 7)
  const id = createBill(db, {
    vendorId: vendorId ?? 0,
    reference: payload.reference && `${payload.reference} ${period}`,
    billDate,
    memo: memo || name,
    lines: payload.lines.map((line) => ({ ...line, amount: line.amount ?? 0 })),
  })
  enterBill(db, id, { apCode })
  return id
}

/** Notes in place of a posting why there is none. */
export function skipOccurrence(db: Books, { recurringId, dueDate: due, note }: Occurrence & { note: string }): true {
  const template = existingRecurring(db, recurringId)
  const reason = textFrom(note, 'Skipping needs a reason. It is the only record that the month was deliberate.').trim()
  const dueDate = dayFrom(due, NO_DUE_DATE)
  if (recordOf(db, template, dueDate)) {
    throw new Error(`${template.name} for ${dueDate} has already been dealt with.`)
  }
  transact(db, () => record(db, template, { due_date: dueDate, posted_date: dueDate, skipped: 1, note: reason }))
  return true
}

const recordOf = (db: Books, { id }: RecurringTemplate, dueDate: string): OccurrenceRow | null =>
  row(db, 'SELECT * FROM recurring_posts WHERE recurring_id = ? AND due_date = ?', id, dueDate)

/** Notes that a time was dealt with. The template goes on to the oldest one that was not, or ends. */
function record(db: Books, template: RecurringTemplate, occurrence: NamedValues): void {
  insert(db, 'recurring_posts', { recurring_id: template.id, ...occurrence })
  let next = template.next_date
  while (recordOf(db, template, next)) next = nextOccurrence(next, scheduleOf(template))
  const isOver = template.end_date !== null && next > template.end_date
  update(db, 'recurring', template.id, { next_date: next, active: template.active && !isOver ? 1 : 0 })
}
