/** Tests a copy of the books before anybody relies on it. */
import { closeSync, openSync, readSync, statSync } from 'node:fs'
import Database from 'better-sqlite3'
import { inBackground } from '../background'
import { isStored } from '../ledger/acting-parts'
import { type Books, value } from '../ledger/books'
import { isAlone, openToRead } from '../ledger/company-file'

const SQLITE_MAGIC = 'SQLite format 3\0'

/**
 * Reads a copy back from its first byte to its last, and tells how many entries it holds. It may hold more than were
 * expected, since people go on posting while it is made, but never fewer.
 */
export const verifyBackup = (path: string, expected = 0): Promise<CheckedCopy> =>
  inBackground('checkCopy', path, expected)

/** How many entries the open books have. They are counted beside the books, since there may be millions. */
export const entriesIn = async (db: Books): Promise<number> =>
  isAlone(db) ? countEntries(db) : inBackground('countEntriesOf', db.name)

/** The same on the thread that does it. */
export function countEntriesOf(path: string): number {
  const db = openToRead(path)
  try {
    return countEntries(db)
  } finally {
    db.close()
  }
}

const countEntries = (db: Books): number => value(db, 'SELECT COUNT(*) FROM journal_entries') ?? 0

export interface CheckedCopy {
  entries: number
  bytes: number
}

/** `verifyBackup` on the thread that does it. */
export function checkCopy(path: string, expected: number): CheckedCopy {
  if (firstBytes(path) !== SQLITE_MAGIC) throw new Error('That file is not a SQLite database.')
  const entries = soundEntries(path)
  if (entries < expected) throw new Error(`The copy holds ${entries} entries but the books have ${expected}.`)
  return { entries, bytes: statSync(path).size }
}

function firstBytes(path: string): string {
  const bytes = Buffer.alloc(SQLITE_MAGIC.length)
  const file = openSync(path, 'r')
  try {
    readSync(file, bytes)
  } finally {
    closeSync(file)
  }
  return bytes.toString('latin1')
}

/** How many entries a file holds that passes SQLite's own check. */
function soundEntries(path: string): number {
  // Opened for reading only, it could leave two files of its own beside the copy.
  const db = new Database(path, { fileMustExist: true })
  try {
    db.pragma('query_only = ON')
    const verdict = db.pragma('integrity_check', { simple: true })
    if (verdict !== 'ok') throw new Error(String(verdict))
    if (!isStored(db, 'journal_entries')) throw new Error('there are no entries in it')
    return db.prepare('SELECT COUNT(*) FROM journal_entries').pluck().get() as number
  } catch (error) {
    throw new Error(`The copy did not pass SQLite's own check: ${(error as Error).message}`)
  } finally {
    db.close()
  }
}
