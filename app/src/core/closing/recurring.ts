/** What a business enters again and again: entries and bills, each kept as a template with its schedule. */
import { type Books, change, row, rows, transact, update } from '../ledger/books'
import { sumOf } from '../ledger/money'
import type { Frequency, Schedule } from './schedule'

export const KINDS = ['entry', 'bill'] as const

/** A line of what is posted each time. An entry's has a debit or a credit, a bill's an amount. All are whole cents. */
export interface TemplateLine {
  accountCode: string
  debit?: number
  credit?: number
  memo?: string
  description?: string
  amount?: number
}

interface RecurringRow {
  id: number
  name: string
  kind: (typeof KINDS)[number]
  frequency: Frequency
  day_of_month: number | null
  start_date: string
  end_date: string | null
  /** The oldest day that is still to be dealt with. Only posting and skipping move it. */
  next_date: string
  memo: string
  payload: string
  vendor_id: number | null
  active: 0 | 1
  created_at: string
  class_id: number | null
}

export interface RecurringTemplate extends Omit<RecurringRow, 'payload' | 'active'> {
  payload: {
    lines: TemplateLine[]
    /** The vendor's number for the contract or the subscription. */
    reference?: string
  }
  /** False while it is paused, and for good once it has passed its end. */
  active: boolean
}

const templateOf = <Row extends RecurringRow>(found: Row): Omit<Row, 'payload' | 'active'> & RecurringTemplate => ({
  ...found,
  payload: JSON.parse(found.payload),
  active: found.active === 1,
})

export function getRecurring(db: Books, id: number): RecurringTemplate | null {
  const found = row<RecurringRow>(db, 'SELECT * FROM recurring WHERE id = ?', id)
  return found && templateOf(found)
}

export function existingRecurring(db: Books, id: number): RecurringTemplate {
  const template = getRecurring(db, id)
  if (!template) throw new Error(`No recurring transaction ${id}`)
  return template
}

export interface ListedRecurring extends RecurringTemplate {
  vendor_name: string | null
  amountCents: number
}

/** The one that is due first at the top. */
export const listRecurring = (db: Books, { includeInactive = true } = {}): ListedRecurring[] =>
  rows<RecurringRow & { vendor_name: string | null }>(
    db,
    `SELECT r.*, v.name AS vendor_name FROM recurring r LEFT JOIN vendors v ON v.id = r.vendor_id
     WHERE active = 1 OR ? ORDER BY next_date, r.name`,
    includeInactive ? 1 : 0,
  ).map((found) => {
    const template = templateOf(found)
    return { ...template, amountCents: templateAmount(template) }
  })

/** What it is worth each time. */
export const templateAmount = ({ payload }: Pick<RecurringTemplate, 'payload'>): number =>
  sumOf(payload.lines, ({ amount, debit }) => amount ?? debit ?? 0)

export const scheduleOf = ({ frequency, day_of_month }: RecurringTemplate): Schedule => ({
  frequency,
  dayOfMonth: day_of_month,
})

/** Pauses a template, or lets it go on: just as far behind as it was. */
export function setRecurringActive(db: Books, id: number, active: boolean): true {
  update(db, 'recurring', existingRecurring(db, id).id, { active: active ? 1 : 0 })
  return true
}

/** What it has posted stays in the books. */
export function deleteRecurring(db: Books, id: number): true {
  transact(db, () => {
    change(db, 'DELETE FROM recurring_posts WHERE recurring_id = ?', id)
    change(db, 'DELETE FROM recurring WHERE id = ?', id)
  })
  return true
}

/** One time that was dealt with: posted, or skipped with a reason. */
export interface OccurrenceRow {
  id: number
  recurring_id: number
  due_date: string
  posted_date: string
  entry_id: number | null
  bill_id: number | null
  skipped: boolean
  note: string
  created_at: string
}

const MOST_OCCURRENCES = 50

/** The latest first. */
export const recurringHistory = (db: Books, id: number): OccurrenceRow[] =>
  rows<OccurrenceRow>(
    db,
    'SELECT * FROM recurring_posts WHERE recurring_id = ? ORDER BY due_date DESC LIMIT ?',
    id,
    MOST_OCCURRENCES,
  ).map((found) => ({ ...found, skipped: Boolean(found.skipped) }))
