/** Taking an issued document out of the books: it stays where it is, and its entry is reversed. */
import { laterOf, today } from '../dates'

export interface VoidOptions {
  date?: string | null
  reason?: string | null
}

/** The date and the memo of the entry that takes a document back. */
export const voidingOf = (document: string, dated: string, { date, reason }: VoidOptions) => ({
  // One dated ahead cannot be taken back before it was there.
  date: date ?? laterOf(dated, today()),
  memo: `Void ${document}${reason ? `: ${reason}` : ''}`,
})
