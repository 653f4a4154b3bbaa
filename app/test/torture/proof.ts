/**
 * What a company's books contain at some moment. Nothing posted is ever removed, so all of it must still be there after
 * a crash.
 */
import { type Books, rows } from '../../src/core/ledger/books'
import { papersIn } from './papers'

export interface Proof {
  /** The highest id that each table has used. */
  ids: Record<string, number>
  /** The journal's lines with their entries, as texts in the order of posting. */
  lines: string[]
  /** The files beside the books. */
  papers: string[]
}

/** The present content of the books. With `since`, only the lines that were posted after that. */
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
