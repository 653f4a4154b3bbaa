/**
 * What the owner has posted in the accountant's period while the copy was out. That takes a period that was re-opened:
 * then both can have posted the same, for example from one row of the bank.
 */
import { type Books, rows } from '../../ledger/books'
import { isReversed } from '../../ledger/replacements'
import { entriesLike } from '../../ledger/warnings'
import { copyOut } from './accountants-copy'
import type { ChangedEntry } from './change-file'

export interface PostedMeanwhile {
  id: number
  date: string
  memo: string
  amount: number
  /** The entries from the copy that look like the same, by their ids there. */
  sameAs: number[]
}

export function postedMeanwhile(db: Books, incoming: ChangedEntry[]): PostedMeanwhile[] {
  const { highWater = 0, dividingDate = '' } = copyOut(db) ?? {}
  const own = rows<Omit<PostedMeanwhile, 'sameAs'>>(
    db,
    `SELECT e.id, e.entry_date AS date, e.memo,
       (SELECT SUM(debit_cents) FROM journal_lines WHERE entry_id = e.id) AS amount
     FROM journal_entries e
     WHERE e.id > ? AND e.entry_date <= ? AND NOT ${isReversed('e')} AND (e.reverses_id IS NULL OR e.reverses_id <= ?)
     ORDER BY e.entry_date, e.id`,
    highWater,
    dividingDate,
    highWater,
  )
  if (!own.length) return []
  const theirs = incoming
    .filter(({ reverses }) => !reverses)
    .map((entry) => ({ copyId: entry.copyId, like: new Set(entriesLike(db, entry).map(({ id }) => id)) }))
  return own.map((entry) => ({
    ...entry,
    sameAs: theirs.filter(({ like }) => like.has(entry.id)).map(({ copyId }) => copyId),
  }))
}
