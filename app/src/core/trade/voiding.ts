/** Voids documents: the document stays, marked as void, and its entry is reversed. */
import { laterOf, now, today } from '../dates'
import { textOf } from '../input'
import { type Books, update } from '../ledger/books'
import { reversalOf, reverseEntry } from '../ledger/journal'

export interface VoidOptions {
  date?: string | null
  reason?: string | null
}

/** The date and the memo of the reversal. */
export interface Voiding {
  date: string
  memo: string
}

/** The date of a voiding: the one given, or `usual`. It cannot be before the document's own date. */
export function voidingDay(dated: string, date: string | null | undefined, usual = laterOf(dated, today())): string {
  const day = date ?? usual
  if (day < dated) throw new Error(`This is dated ${dated}, so it cannot be voided on ${day}.`)
  return day
}

export const voidingOf = (document: string, dated: string, { date, reason }: VoidOptions): Voiding => ({
  date: voidingDay(dated, date),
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

/** A payment of an invoice or a bill. */
interface MadePayment {
  id: number
  entry_id: number | null
  /** 1 once the payment was voided. The row stays, but no sum counts it. */
  voided: 0 | 1
}

/**
 * Voids a payment, so that its document is owed again, and returns the id of the reversal. If a person has reversed the
 * entry already, that reversal counts.
 */
export function takeBackPayment(
  db: Books,
  table: 'payments' | 'bill_payments',
  { id, entry_id: entryId, voided }: MadePayment,
  voiding: Voiding,
): number {
  if (voided || entryId === null) throw new Error('That payment was taken back already.')
  update(db, table, id, { voided: 1 })
  return reversalOf(db, entryId) ?? reverseEntry(db, entryId, voiding)
}
