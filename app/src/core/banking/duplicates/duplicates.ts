/**
 * Tells whether the bank has told of a movement before. It is asked in this order:
 *
 * 1. Was the bank connected again? Then the rows that its earlier connection has brought take their new numbers.
 * 2. Do the books know the row, by its number or, in a table, by what the bank says of it? This is sure, so it does not
 *    come in again.
 * 3. Has another file or feed told of a row that waits, in other words? That is only likely, so a person decides.
 */

import type { RowInTable, StatementRow } from '../../bank-statements/rows'
import type { Books } from '../../ledger/books'
import { numberedRows } from './numbered-rows'
import type { IdentifiedRow } from './row-hashes'
import { tableRows } from './table-rows'

export { takeNewNumbers } from './new-connection'
export { numbersFed } from './numbered-rows'
export { shaOfHeadings } from './table-rows'
export type { IdentifiedRow }

/** The rows that a file or a feed tells. */
interface Told {
  rows: StatementRow[]
  /** What the account had before the first of them, where that is known. */
  beganCents?: number | null
  isFed?: boolean
}

/** Tells the new rows of a file or a feed from those that have come in before. */
export function identified(
  db: Books,
  accountId: number,
  { rows, beganCents = null, isFed = false }: Told,
): IdentifiedRow[] {
  const inTable = rows.filter((row): row is RowInTable => row.inTable !== undefined)
  return inTable.length ? tableRows(db, accountId, inTable, beganCents) : numberedRows(db, accountId, rows, isFed)
}

export { incomingDuplicates, type NewRow, waitingDuplicates, waitingOnce } from './other-channels'
