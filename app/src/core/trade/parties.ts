/** The people and firms that a business deals with: its customers and its vendors. */
import { addDays, DAYS_MAX, isDate } from '../dates'
import { nameFrom, textOf, wholeNumber } from '../input'

export interface PartyRow {
  id: number
  name: string
  email: string
  phone: string
  address: string
  /** Days from a document's date to its due date. */
  terms_days: number
  notes: string
  archived_at: string | null
  created_at: string
}

export interface NewParty {
  name: string
  email?: string | null
  phone?: string | null
  address?: string | null
  /** As a number or as typed. */
  termsDays?: number | string | null
  notes?: string | null
}

/** A new customer or vendor, checked and as its table keeps it. */
export function readParty(party: NewParty, kind: 'customer' | 'vendor') {
  const name = nameFrom(party.name)
  if (!name) throw new Error(`A ${kind} needs a name`)
  const termsDays = wholeNumber(party.termsDays ?? 30)
  if (termsDays === null || termsDays < 0 || termsDays > DAYS_MAX)
    throw new Error('Terms must be a whole number of days')
  return {
    name,
    email: textOf(party.email),
    phone: textOf(party.phone),
    address: textOf(party.address),
    terms_days: termsDays,
    notes: textOf(party.notes),
  }
}

/** The day by which a document has to be paid. The party's terms decide where it names none. */
export function dueDateOf(
  date: string,
  dueDate: string | null | undefined,
  { terms_days }: PartyRow,
  refusals: { date: string; tooEarly: string },
): string {
  if (dueDate == null) {
    const due = addDays(date, terms_days)
    if (due === null) throw new Error(refusals.date)
    return due
  }
  if (dueDate < date) throw new Error(refusals.tooEarly)
  if (!isDate(dueDate)) throw new Error('Due date must be YYYY-MM-DD')
  return dueDate
}
