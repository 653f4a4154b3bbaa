import type { Books } from '../../src/core/ledger/books'
import { type PostingRequest, postEntry } from '../../src/core/ledger/journal'

/** Posts an amount from one account to another, and gives the entry's id. */
export const post = (
  db: Books,
  date: string,
  [debit, credit]: [debit: string, credit: string],
  cents: number,
  rest: Partial<PostingRequest> & { classId?: number } = {},
): number =>
  postEntry(db, {
    date,
    lines: [
      { code: debit, debit: cents, classId: rest.classId },
      { code: credit, credit: cents, classId: rest.classId },
    ],
    ...rest,
  })
