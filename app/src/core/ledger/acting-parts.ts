/**
 * Finds and removes what would act by itself in a company file. The program makes only plain tables and indexes.
 * Somebody else may have added a trigger that changes entries while they are posted, a rule by which a table drops or
 * replaces rows, or a view that poses as a table and gives rows without end.
 */
import type Database from 'better-sqlite3'
import { type Books, define, quoted, transact } from './books'

interface Part {
  type: string
  name: string
  /** The SQL that created the part. SQLite goes by this alone: the type beside it can be forged. */
  sql: string
}

const MADE_HERE = /^CREATE (TABLE|INDEX|UNIQUE INDEX) /i

/**
 * Matches the rules of a table that would change or drop rows. In the journal that includes ON DELETE and ON UPDATE,
 * since nothing posted is ever changed or deleted.
 */
const clauseIn = ({ name, sql }: Part): RegExp | null => {
  if (/\bCONFLICT\b/i.test(sql)) return /\bON\s+CONFLICT\s+\w+/gi
  return /^journal_/i.test(name) && /\b(DELETE|UPDATE)\b/i.test(sql)
    ? /\bON\s+(DELETE|UPDATE)\s+(SET\s+|NO\s+)?\w+/gi
    : null
}

const actingParts = (db: Database.Database): Part[] =>
  db
    .prepare<[], Part>('SELECT type, name, sql FROM sqlite_schema WHERE sql IS NOT NULL')
    .all()
    .filter((part) => !MADE_HERE.test(part.sql) || clauseIn(part))

const NAMED_MAX = 5

export class ActsByItself extends Error {}

/** Refuses a company file that holds such parts, before any of its tables is used. */
export function refuseActingParts(db: Database.Database): void {
  const parts = actingParts(db)
  if (!parts.length) return
  const names = parts.slice(0, NAMED_MAX).map(({ type, name }) => `the ${type} “${name}”`)
  throw new ActsByItself(
    `Somebody has put something into this company file that can change entries by itself: ${names.join(', ')}. Orvane did not make it, so the file was not opened.`,
  )
}

/** Removes all such parts for good. The rows stay as they are. */
export function removeActingParts(db: Books): void {
  const parts = actingParts(db)
  transact(db, () => {
    for (const { type, name, sql } of parts) {
      if (!MADE_HERE.test(sql)) define(db, `DROP ${type} IF EXISTS ${quoted(name)}`)
    }
  })
  const tables = parts.filter(({ sql }) => MADE_HERE.test(sql))
  if (tables.length) rewriteTables(db, tables)
}

/**
 * SQLite cannot drop a rule from a table. So the SQL that created the table is rewritten without it; the rows stay as
 * they are.
 */
function rewriteTables(db: Books, tables: Part[]): void {
  db.unsafeMode(true)
  db.pragma('writable_schema = ON')
  try {
    const rewrite = db.prepare('UPDATE sqlite_schema SET sql = ? WHERE name = ?')
    for (const part of tables) {
      const clause = clauseIn(part)
      if (clause) rewrite.run(part.sql.replace(clause, ''), part.name)
    }
  } finally {
    db.pragma('writable_schema = RESET')
    db.unsafeMode(false)
  }
}

/**
 * Whether a name belongs to a real table. A view or virtual table of that name may give rows without end, so it is
 * never queried.
 */
export const isStored = (db: Database.Database, table: string): boolean =>
  (db.pragma(`main.table_list(${table})`) as Part[]).some(({ type }) => type === 'table')
