/** Previews and imports a chosen statement, as the operations do in books that are short. */
import {
  commitStatement,
  planStatement,
  previewStatement,
  type StatementReading,
  withFile,
} from '../../src/core/banking/files/importing-files'
import type { Books } from '../../src/core/ledger/books'

export const preview = (db: Books, reading: StatementReading) => previewStatement(db, withFile(db, reading))

export const commit = (db: Books, reading: StatementReading & { note?: string }) =>
  commitStatement(db, reading, planStatement(db, withFile(db, reading)))
