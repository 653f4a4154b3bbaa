/** The lines of documents: every kind of document keeps them in a table of its own, in the order of the paper. */
import { type Books, insert, type NamedValues } from '../ledger/books'

/** Writes a document's lines. `owner` is the column that refers to the document, with its id. */
export function insertLines(db: Books, table: string, owner: NamedValues, lines: NamedValues[]): void {
  for (const [place, line] of lines.entries()) insert(db, table, { ...owner, ...line, sort_order: place })
}
