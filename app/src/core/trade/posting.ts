/**
 * How a document gets into the books: one account takes the whole of it, such as receivables, and others take what it is
 * made of.
 */
import type { Side } from '../ledger/accounts'
import type { Books } from '../ledger/books'
import { type LineRequest, type PostingRequest, postEntry, type Source } from '../ledger/journal'
import { sumOf } from '../ledger/money'

export interface DocumentPosting extends Pick<PostingRequest, 'date' | 'memo'> {
  source: Source
  /** The class of the document. A part without a class of its own has this one. */
  classId?: number | null
  whole: Omit<Part, 'amountCents' | 'classId'> & { side: Side }
  parts: Part[]
}

export interface Part {
  accountId: number
  amountCents: number
  classId?: number | null
  /** A part that has something to say is a line by itself. All others are summed for each account and class. */
  memo?: string
}

/** Posts a document as one entry, what is debited first, and gives the entry's id. */
export function postDocument(db: Books, { source, whole, parts, ...document }: DocumentPosting): number {
  const classId = document.classId ?? null
  const others = sumByAccount(parts.map((part) => ({ ...part, classId: part.classId ?? classId })))
  const all = { ...whole, classId, amountCents: sumOf(others, ({ amountCents }) => amountCents) }
  const [debited, credited] = whole.side === 'debit' ? [[all], others] : [others, [all]]
  const lines = [...linesOn('debit', debited), ...linesOn('credit', credited)]
  return postEntry(db, { date: document.date, memo: document.memo, lines }, { source })
}

function sumByAccount(parts: Part[]): Part[] {
  const sums = new Map<string | Part, Part>()
  for (const part of parts) {
    const key = part.memo ? part : `${part.accountId}/${part.classId}`
    sums.set(key, { ...part, amountCents: part.amountCents + (sums.get(key)?.amountCents ?? 0) })
  }
  return [...sums.values()]
}

/** What came to nothing has no line. */
const linesOn = (side: Side, parts: Part[]): LineRequest[] =>
  parts
    .filter(({ amountCents }) => amountCents > 0)
    .map(({ accountId, amountCents, classId, memo }) => ({ accountId, [side]: amountCents, classId, memo }))
