/** The company file, and how SQLite is to treat it. */
import Database from 'better-sqlite3'
import { type Books, transact } from './books'
import { migrateLedger } from './tables'

/** Opens a company file, making it when it does not exist, with the ledger's own tables in place. */
export function openCompany(path: string): Books {
  const db = Object.assign(new Database(path), { prepared: new Map(), writers: new Map(), depth: 0 }) as Books
  try {
    db.pragma('journal_mode = WAL')
    // An entry that the window called posted is still there after the plug is pulled.
    db.pragma('synchronous = FULL')
    db.pragma('foreign_keys = ON')
    db.pragma('trusted_schema = OFF')
    db.pragma('busy_timeout = 5000')
    // Room for the index that reports sum, also after ten busy years.
    db.pragma('cache_size = -64000')
    // SQLite's own LOWER leaves every letter beyond A to Z as it is.
    db.function('lower_case', { deterministic: true }, (text) => String(text).toLowerCase())
    transact(db, () => migrateLedger(db))
    return db
  } catch (error) {
    db.close()
    throw error
  }
}
