/** The company file, and how SQLite is to treat it. */
import { closeSync, openSync } from 'node:fs'
import Database from 'better-sqlite3'
import { allowedLinks } from '../links'
import { refuseActingParts, removeActingParts } from './acting-parts'
import { type Books, transact } from './books'
import { emptyJournal, type FileJournal, journalFor } from './file-journal'
import { migrateLedger } from './tables'

interface Opening {
  /** Takes out what would act by itself. Without this, a file that holds such parts is refused. */
  cleans?: boolean
  journal?: FileJournal
  isAlone?: boolean
}

/** Opens a company file, making it when it does not exist, with the ledger's own tables in place. */
export function openCompany(path: string, opening: Opening = {}): Books {
  const { journal = journalFor(path), isAlone = false, cleans = false } = opening
  const db: Books = Object.assign(new Database(path), {
    prepared: new Map(),
    writers: new Map(),
    depth: 0,
    isChanged: false,
    whenKept: [],
    journal,
    links: allowedLinks(),
    close() {
      Database.prototype.close.call(db)
      // Not earlier: the system takes a program's locks off a file as soon as that program closes it anywhere.
      if (journal.file !== null) closeSync(journal.file)
      journal.file = null
      return db
    },
  })
  try {
    if (!db.memory) journal.file = openSync(path, 'r')
    // Where programs cannot share a log, the file belongs to this one for as long as it is open.
    if (isAlone) db.pragma('locking_mode = EXCLUSIVE')
    if (!keepsLog(db) && !isAlone) {
      db.close()
      return openCompany(path, { ...opening, journal, isAlone: true })
    }
    // The program empties the log itself, and so knows whenever the file has changed without it.
    db.pragma('wal_autocheckpoint = 0')
    // An entry that the window called posted is still there after the plug is pulled. On a Mac that takes both.
    db.pragma('synchronous = FULL')
    db.pragma('fullfsync = ON')
    db.pragma('foreign_keys = ON')
    db.pragma('trusted_schema = OFF')
    db.pragma('busy_timeout = 5000')
    // Room for the index that reports sum, also after ten busy years.
    db.pragma('cache_size = -48000')
    teachLetters(db)
    if (cleans) removeActingParts(db)
    refuseActingParts(db)
    transact(db, () => migrateLedger(db))
    emptyJournal(db)
    return db
  } catch (error) {
    db.close()
    throw error
  }
}

/**
 * Opens the file of books that are open already, to be read on another thread. SQLite alone touches it: who opened and
 * closed it by any other way would take this program's locks off it.
 */
export function openToRead(path: string): Books {
  const journal = { isAhead: false, isEmpty: true, next: null, changes: 0, file: null, written: null, setAside: null }
  const db = new Database(path, { readonly: true, fileMustExist: true, timeout: 5000 })
  db.pragma('cache_size = -16000')
  teachLetters(db)
  const links = allowedLinks()
  return Object.assign(db, {
    prepared: new Map(),
    writers: new Map(),
    depth: 0,
    isChanged: false,
    whenKept: [],
    journal,
    links,
  })
}

/** SQLite's own LOWER leaves every letter beyond A to Z as it is. */
const teachLetters = (db: Database.Database) =>
  db.function('lower_case', { deterministic: true }, (text) => String(text).toLowerCase())

/** Whether the books let no other connection in, not even one of this program's threads. */
export const isAlone = (db: Books): boolean => db.memory || db.pragma('locking_mode', { simple: true }) === 'exclusive'

/** Whether programs can share a write-ahead log here: it takes shared memory, which a network drive may lack. */
function keepsLog(db: Books): boolean {
  try {
    const mode = db.pragma('journal_mode = WAL', { simple: true })
    db.pragma('schema_version')
    return mode !== 'delete'
  } catch (error) {
    const { code } = error as { code: string }
    if (/^SQLITE_(CANTOPEN|IOERR_SHM(OPEN|LOCK|MAP))$/.test(code)) return false
    throw error
  }
}
