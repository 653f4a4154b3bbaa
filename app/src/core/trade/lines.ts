/** The lines of documents: every kind of document keeps them in a table of its own, in the order of the paper. */
import { type Books, insert, type NamedValues } from '../ledger/books'
import { sumOf } from '../ledger/money'

/** Writes a document's lines. `owner` is the column that refers to the document, with its id. */
export function insertLines(db: Books, table: string, owner: NamedValues, lines: NamedValues[]): void {
  for (const [place, line] of lines.entries()) insert(db, table, { ...owner, ...line, sort_order: place })
}

/** What the lines of one document may have: far more than any real one, and still soon printed. */
const LINES_MAX = 1000
const LETTERS_MAX = 200_000

/** Refuses a document that nobody would read. Printing it would take the memory of the whole computer. */
export function checkLength(lines: { description: string }[], document = 'document'): void {
  if (lines.length > LINES_MAX) throw new Error(`One ${document} can have ${LINES_MAX} lines. Make several of it.`)
  if (sumOf(lines, ({ description }) => description.length) <= LETTERS_MAX) return
  throw new Error(`The lines of one ${document} can have ${LETTERS_MAX} letters together. Make several of it.`)
}
