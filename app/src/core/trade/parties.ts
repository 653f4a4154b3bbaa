/** The people and firms that a business deals with: its customers and its vendors. */
import { dateAfter } from '../dates'
import { dayFrom, daysFrom, nameFrom, textOf } from '../input'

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
export const readParty = (party: NewParty, kind: 'customer' | 'vendor') => ({
  name: nameFrom(party.name, `A ${kind} needs a name`),
  email: textOf(party.email),
  phone: textOf(party.phone),
  address: textOf(party.address),
  terms_days: daysFrom(party.termsDays ?? 30, 'Terms must be a whole number of days'),
  notes: textOf(party.notes),
})

/** The due date of a document: the one given, or else by the terms of the customer or vendor. */
export function dueDateOf(
  date: string,
  dueDate: string | null | undefined,
  { terms_days }: PartyRow,
  refusals: { date: string; tooEarly: string },
): string {
  if (dueDate == null) {
    const due = dateAfter(date, terms_days)
    if (due === null) throw new Error(refusals.date)
    return due
  }
  if (dueDate < date) throw new Error(refusals.tooEarly)
  return dayFrom(dueDate, 'Due date must be YYYY-MM-DD')
}
