/**
 * What the owner has posted about the accountant's period while the copy was out. Both can have posted the same: if the
 * period was re-opened, for example from one row of the bank. As long as it is closed, the owner still takes back what is
 * in it, or depreciates for it, on a later day.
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
     WHERE e.id > @highWater AND NOT ${isReversed('e')} AND (
       e.reverses_id IS NULL AND e.entry_date <= @dividingDate
       OR EXISTS (SELECT 1 FROM journal_entries
                  WHERE id = e.reverses_id AND id <= @highWater AND entry_date <= @dividingDate)
       OR EXISTS (SELECT 1 FROM depreciation_posts WHERE entry_id = e.id AND period_end <= @dividingDate))
     ORDER BY e.entry_date, e.id`,
    { highWater, dividingDate },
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
