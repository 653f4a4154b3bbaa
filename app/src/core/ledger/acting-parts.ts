/**
 * What in a company file would act by itself. The program makes only tables and indexes that hold what they are given: a
 * trigger that somebody has put there changes entries while they are posted, a table can be told to drop or replace rows,
 * and a view stands in the place of a table and may have no end.
 */
import type Database from 'better-sqlite3'
import { type Books, define, transact } from './books'

interface Part {
  type: string
  name: string
  /** What made it. SQLite goes by this alone: the type that stands beside it may be written by anybody. */
  sql: string
}

const MADE_HERE = /^CREATE (TABLE|INDEX|UNIQUE INDEX) /i

/** What makes a table do more than hold rows. Nothing posted is ever deleted or changed, so the journal knows no such rule. */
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

/** Refuses a file that holds more than data, before anything else is done with it. */
export function refuseActingParts(db: Database.Database): void {
  const parts = actingParts(db)
  if (!parts.length) return
  const names = parts.slice(0, NAMED_MAX).map(({ type, name }) => `the ${type} “${name}”`)
  throw new ActsByItself(
    `Somebody has put something into this company file that can change entries by itself: ${names.join(', ')}. Orvane did not make it, so the file was not opened.`,
  )
}

/** Takes all that out for good. The rows stay as they are. */
export function removeActingParts(db: Books): void {
  const parts = actingParts(db)
  transact(db, () => {
    for (const { type, name, sql } of parts) {
      if (!MADE_HERE.test(sql)) define(db, `DROP ${type} IF EXISTS "${name.replaceAll('"', '""')}"`)
    }
  })
  const tables = parts.filter(({ sql }) => MADE_HERE.test(sql))
  if (tables.length) rewriteTables(db, tables)
}

/** A table cannot be told to forget a rule. What made it is written anew without that, and its rows lie as they lay. */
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

/** Whether a table is one that ends: whatever else bears its name is never asked for anything. */
export const isStored = (db: Database.Database, table: string): boolean =>
  (db.pragma(`main.table_list(${table})`) as Part[]).some(({ type }) => type === 'table')
