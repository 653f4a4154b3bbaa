/** A short way to post entries of two lines. */
import type { Books } from '../../src/core/ledger/books'
import { type Origin, postEntry } from '../../src/core/ledger/journal'

interface More extends Origin {
  memo?: string
  classId?: number
}

/** Posts an amount from one account to another, and returns the entry's id. */
export const post = (
  db: Books,
  date: string,
  [debit, credit]: [debit: string, credit: string],
  cents: number,
  { memo, classId, ...origin }: More = {},
): number =>
  postEntry(
    db,
    {
      date,
      memo,
      lines: [
        { code: debit, debit: cents, classId },
        { code: credit, credit: cents, classId },
      ],
    },
    origin,
  )
