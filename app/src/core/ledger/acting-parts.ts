/**
 * What in a company file would act by itself. The program makes only tables and indexes: a trigger that somebody has put
 * there changes entries while they are posted, and a view stands in the place of a table and may have no end.
 */
import type Database from 'better-sqlite3'
import { type Books, define, transact } from './books'

interface Part {
  type: string
  name: string
}

/** By what made it, as SQLite does: the type that stands beside that may be written by anybody. */
const actingParts = (db: Database.Database): Part[] =>
  db
    .prepare<[], Part>(
      `SELECT type, name FROM sqlite_schema
       WHERE sql NOT LIKE 'CREATE TABLE %' AND sql NOT LIKE 'CREATE INDEX %' AND sql NOT LIKE 'CREATE UNIQUE INDEX %'`,
    )
    .all()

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

/** Takes them out for good. The data stays as it is. */
export const removeActingParts = (db: Books): void =>
  transact(db, () => {
    for (const { type, name } of actingParts(db)) define(db, `DROP ${type} IF EXISTS "${name.replaceAll('"', '""')}"`)
  })

/** Whether a table is one that ends: whatever else bears its name is never asked for anything. */
export const isStored = (db: Database.Database, table: string): boolean =>
  (db.pragma(`main.table_list(${table})`) as Part[]).some(({ type }) => type === 'table')
