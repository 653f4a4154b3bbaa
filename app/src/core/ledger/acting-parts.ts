/**
 * Finds and removes what would act by itself in a company file. The program makes only plain tables and indexes.
 * Somebody else may have added a trigger that changes entries while they are posted, a rule by which a table drops or
 * replaces rows or takes hours over each, or a view that poses as a table and gives rows without end.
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
const A_TABLE = /^CREATE TABLE /i

/** A text, a quoted name or a comment. */
const ASIDE = /'(?:[^']|'')*'|"[^"]*"|`[^`]*`|\[[^\]]*\]|\/\*[\s\S]*?(?:\*\/|$)|--[^\n]*/g

/** Many times longer than any text that the program writes there. */
const TEXT_MAX = 1000

/** Drops comments, which could stand between the words of a rule and hide it, and texts without end. */
function shortened(aside: string): string {
  if (/^[-/]/.test(aside)) return ' '
  return aside.startsWith("'") && aside.length > TEXT_MAX ? "''" : aside
}

/** A name before a parenthesis, unless it is that of a table. */
const CALL = /(?<!\b(?:TABLE|REFERENCES|ON) ["`[]?)["`[]?\b(\w+)["`\]]?\s*\(/gi

/**
 * Makes the function that gives the SQL of a table without the rules that would change or drop rows. In the journal
 * that includes ON DELETE and ON UPDATE, since nothing posted is ever changed or deleted. Of all functions only
 * `datetime` stays, the one that the program uses: with another, or with a text without end, checking a single row
 * could take hours.
 */
function tamer(db: Database.Database): (part: Part) => string {
  const functions = new Set(db.prepare('SELECT name FROM pragma_function_list').pluck().all())
  functions.delete('datetime')
  return ({ name, sql }) => {
    const tamed = sql
      .replace(ASIDE, shortened)
      .replace(/\bON\s+CONFLICT\s+\w+/gi, '')
      .replace(CALL, (call, called: string) => (functions.has(called.toLowerCase()) ? 'datetime(' : call))
    return /^journal_/i.test(name) ? tamed.replace(/\bON\s+(DELETE|UPDATE)\s+(SET\s+|NO\s+)?\w+/gi, '') : tamed
  }
}

function actingParts(db: Database.Database): Part[] {
  const tame = tamer(db)
  return db
    .prepare<[], Part>('SELECT type, name, sql FROM sqlite_schema WHERE sql IS NOT NULL')
    .all()
    .filter((part) => !MADE_HERE.test(part.sql) || tame(part) !== part.sql)
}

export const actsByItself = (db: Database.Database): boolean => actingParts(db).length > 0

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

/** Removes all such parts for good. The rows stay as they are, and the program makes its own indexes anew. */
export function removeActingParts(db: Books): void {
  const parts = actingParts(db)
  transact(db, () => {
    for (const { type, name, sql } of parts) {
      if (!A_TABLE.test(sql)) define(db, `DROP ${type} IF EXISTS ${quoted(name)}`)
    }
  })
  const tables = parts.filter(({ sql }) => A_TABLE.test(sql))
  if (tables.length) rewriteTables(db, tables)
}

/**
 * SQLite cannot drop a rule from a table. So the SQL that created the table is rewritten without it; the rows stay as
 * they are.
 */
function rewriteTables(db: Books, tables: Part[]): void {
  const tame = tamer(db)
  db.unsafeMode(true)
  db.pragma('writable_schema = ON')
  try {
    const rewrite = db.prepare('UPDATE sqlite_schema SET sql = ? WHERE name = ?')
    for (const part of tables) rewrite.run(tame(part), part.name)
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
