/**
 * Remembers which invoices or bills may be unpaid, so that nobody sums those of ten years to find a few hundred. It knows
 * only their ids: what is owed on them is worked out anew each time.
 *
 * They stand in SQLite's own temporary tables. These are no part of the company file, and follow each change, also where
 * it is undone.
 */
import { type Books, value } from '../ledger/books'
import { LAST_DATE } from '../ledger/ranges'

/** Documents that are paid bit by bit. */
export interface Payable {
  documents: 'invoices' | 'bills'
  /** The ids of those that money has not settled, in SQL. All are read. */
  unpaid: string
  /** Each change that can leave a settled one unpaid, and its id there. */
  unsettledBy: [change: string, id: string][]
  /** The ids of those on which something was paid after @asOf, in SQL. */
  paidLater: string
}

/** How many more may be remembered before they are looked through again: after an import, most of them are paid. */
const MANY_MORE = 2000

/**
 * The ids of the documents that may be unpaid at @asOf, in SQL: all that money had not settled by then, and some others.
 * Queries write a plus before the columns of their other conditions: without it, SQLite would look up far more documents
 * by such a column, and not these few by their ids.
 */
export function perhapsUnpaid(db: Books, payable: Payable): string {
  const table = `perhaps_unpaid_${payable.documents}`
  if (!isKnown(db, table)) lookThrough(db, table, payable)
  // The last condition spares the look at all payments where the last date of all is asked for.
  return `(SELECT id FROM temp.${table} UNION ALL SELECT * FROM (${payable.paidLater}) WHERE @asOf <> '${LAST_DATE}')`
}

const isKnown = (db: Books, table: string): boolean =>
  value(db, 'SELECT 1 FROM temp.sqlite_schema WHERE name = ?', table) !== null &&
  value(
    db,
    `SELECT 1 FROM temp.${table}_known
     WHERE version = ? AND (SELECT COUNT(*) FROM temp.${table}) < count + ${MANY_MORE}`,
    versionOf(db),
  ) !== null

function lookThrough(db: Books, table: string, { unpaid, unsettledBy }: Payable): void {
  const following = unsettledBy.map(
    ([change, id], place) => `
      CREATE TEMP TRIGGER IF NOT EXISTS ${table}_${place} AFTER ${change} WHEN ${id} NOT IN ${table}
      BEGIN INSERT INTO ${table} VALUES (${id}); END;`,
  )
  db.exec(`
    CREATE TEMP TABLE IF NOT EXISTS ${table} (id INTEGER PRIMARY KEY);
    CREATE TEMP TABLE IF NOT EXISTS ${table}_known (version, count);
    ${following.join('')}
    DELETE FROM temp.${table};
    INSERT INTO temp.${table} ${unpaid};
    DELETE FROM temp.${table}_known;
    INSERT INTO temp.${table}_known SELECT ${versionOf(db)}, COUNT(*) FROM temp.${table}`)
}

/** Another number whenever another program has written to the file: temporary tables know nothing of that. */
const versionOf = (db: Books): number => db.pragma('data_version', { simple: true }) as number
