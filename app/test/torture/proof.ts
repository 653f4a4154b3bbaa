/** What a company's books hold at a moment, in a form that later work only adds to: nothing posted is ever taken out. */
import { type Books, rows } from '../../src/core/ledger/books'
import { papersIn } from './papers'

export interface Proof {
  /** The newest id that each table has given. */
  ids: Record<string, number>
  /** The journal's lines with their entries, as texts in the order of posting. */
  lines: string[]
  /** The files beside the books. */
  papers: string[]
}

/** The books as they stand: all their lines, or those that were posted since an earlier proof. */
export function proofOf(db: Books, folder: string, since?: Proof): Proof {
  const given = rows<{ name: string; seq: number }>(db, 'SELECT name, seq FROM sqlite_sequence')
  const lines = rows(
    db,
    `SELECT l.id, entry_id, entry_date, e.memo, source, reverses_id, account_id, debit_cents, credit_cents
     FROM journal_lines l JOIN journal_entries e ON e.id = l.entry_id WHERE l.id > ? ORDER BY l.id`,
    since?.ids.journal_lines ?? 0,
  )
  return {
    ids: Object.fromEntries(given.map(({ name, seq }) => [name, seq])),
    lines: lines.map((line) => JSON.stringify(line)),
    papers: papersIn(folder),
  }
}
