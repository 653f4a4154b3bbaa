/** Taking a document out of the books: it stays where it is, and its entry is reversed. */
import { laterOf, now, today } from '../dates'
import { textOf } from '../input'
import { type Books, update } from '../ledger/books'
import { reverseEntry } from '../ledger/journal'

export interface VoidOptions {
  date?: string | null
  reason?: string | null
}

/** The date and the memo of the entry that takes a document back. */
export interface Voiding {
  date: string
  memo: string
}

export const voidingOf = (document: string, dated: string, { date, reason }: VoidOptions): Voiding => ({
  // One dated ahead cannot be taken back before it was there.
  date: date ?? laterOf(dated, today()),
  memo: `Void ${document}${reason ? `: ${textOf(reason)}` : ''}`,
})

/** Marks a document void and reverses its entry, if it has one. Gives the id of the reversal. */
export function voidDocument(
  db: Books,
  table: string,
  { id, entry_id }: { id: number; entry_id: number | null },
  voiding: Voiding,
): number | null {
  update(db, table, id, { status: 'void', voided_at: now() })
  return entry_id === null ? null : reverseEntry(db, entry_id, voiding)
}
