/**
 * The company file: one SQLite connection, its prepared statements, the transaction that every write runs in,
 * the company's settings, and the two dates between which the books are open.
 */
import Database from 'better-sqlite3'
import { isDate } from '../dates'

/** The open books of one company. */
export interface Books extends Database.Database {
  /** Statements compiled once for the life of the connection, by their SQL. */
  prepared: Map<string, Database.Statement>
  /** How many calls of `transact` are running inside each other. */
  depth: number
}

type Value = string | number | bigint | Uint8Array | null
type Values = Value[] | [Record<string, Value>]

/** Opens a company file, making it when it does not exist, with the ledger's own tables in place. */
export function openCompany(path: string): Books {
  const db = Object.assign(new Database(path), { prepared: new Map(), depth: 0 }) as Books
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
    transact(db, () => {
      db.exec(schema)
      indexLines(db)
    })
    return db
  } catch (error) {
    db.close()
    throw error
  }
}

const schema = `
  CREATE TABLE IF NOT EXISTS meta (
    key TEXT PRIMARY KEY,
    value TEXT NOT NULL
  );
  CREATE TABLE IF NOT EXISTS accounts (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    code TEXT NOT NULL UNIQUE,
    name TEXT NOT NULL,
    type TEXT NOT NULL CHECK (type IN ('asset', 'liability', 'equity', 'revenue', 'expense')),
    cash_like INTEGER NOT NULL DEFAULT 0 CHECK (cash_like IN (0, 1)),
    parent_id INTEGER REFERENCES accounts (id),
    archived_at TEXT,
    created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
  );
  CREATE TABLE IF NOT EXISTS journal_entries (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    entry_date TEXT NOT NULL CHECK (entry_date LIKE '____-__-__'),
    memo TEXT NOT NULL DEFAULT '',
    source TEXT NOT NULL DEFAULT 'manual',
    reverses_id INTEGER REFERENCES journal_entries (id),
    created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
  );
  CREATE TABLE IF NOT EXISTS journal_lines (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    entry_id INTEGER NOT NULL REFERENCES journal_entries (id),
    account_id INTEGER NOT NULL REFERENCES accounts (id),
    debit_cents INTEGER NOT NULL DEFAULT 0 CHECK (debit_cents >= 0),
    credit_cents INTEGER NOT NULL DEFAULT 0 CHECK (credit_cents >= 0),
    memo TEXT NOT NULL DEFAULT '',
    class_id INTEGER,
    CHECK ((debit_cents = 0) <> (credit_cents = 0))
  );
  CREATE INDEX IF NOT EXISTS ix_entries_date ON journal_entries (entry_date);
  CREATE INDEX IF NOT EXISTS ix_entries_reverses ON journal_entries (reverses_id) WHERE reverses_id IS NOT NULL;
  CREATE INDEX IF NOT EXISTS ix_entries_year_end ON journal_entries (id) WHERE source = 'year_end';
`

/** Gives each line the date of its entry, which never changes: so an account's index answers for any period. */
function indexLines(db: Books): void {
  if (addColumn(db, 'journal_lines', 'dated', "TEXT NOT NULL DEFAULT ''"))
    db.exec('DROP INDEX IF EXISTS ix_lines_account')
  db.exec("CREATE INDEX IF NOT EXISTS ix_lines_undated ON journal_lines (id) WHERE dated = ''")
  // Lines of an older file, or of another program that has written to this one, have no date yet.
  if (value(db, "SELECT 1 FROM journal_lines WHERE dated = '' LIMIT 1") !== null) {
    db.exec(`
      UPDATE journal_lines SET dated = (SELECT entry_date FROM journal_entries WHERE id = entry_id) WHERE dated = ''`)
  }
  // These two hold the amounts as well, so that reports sum them without touching the lines themselves.
  db.exec(`
    CREATE INDEX IF NOT EXISTS ix_lines_account ON journal_lines (account_id, dated, id, debit_cents - credit_cents);
    CREATE INDEX IF NOT EXISTS ix_lines_entry ON journal_lines (entry_id, account_id, debit_cents, credit_cents)`)
  if (hasColumn(db, 'journal_lines', 'class_id')) {
    db.exec('CREATE INDEX IF NOT EXISTS ix_lines_class ON journal_lines (class_id)')
  }
}

/** Every row of a query. */
export const rows = <Row>(db: Books, sql: string, ...values: Values): Row[] =>
  statement(db, sql).all(...values) as Row[]

/** The first row of a query, or null. */
export const row = <Row>(db: Books, sql: string, ...values: Values): Row | null =>
  (statement(db, sql).get(...values) as Row | undefined) ?? null

/** The first column of a query's first row, or null. */
export function value<T extends Value>(db: Books, sql: string, ...values: Values): T | null {
  const first = row<Record<string, T>>(db, sql, ...values)
  return first && (Object.values(first)[0] ?? null)
}

/** Runs a statement that changes rows, and tells how many it changed. */
export const change = (db: Books, sql: string, ...values: Values): number => statement(db, sql).run(...values).changes

/** Inserts one row and gives its id. */
export const insert = (db: Books, sql: string, ...values: Values): number =>
  Number(statement(db, sql).run(...values).lastInsertRowid)

function statement(db: Books, sql: string): Database.Statement {
  let found = db.prepared.get(sql)
  if (!found) {
    found = db.prepare(sql)
    db.prepared.set(sql, found)
  }
  return found
}

/**
 * Runs work as one transaction: all of it is kept, or none. Inside another `transact` it joins that one, so a failure
 * that nobody catches undoes the whole. The work ends within the call: a promise would outlive its transaction.
 */
export function transact<Result>(db: Books, work: () => Result): Result {
  const outermost = db.depth === 0
  if (outermost) db.exec('BEGIN')
  db.depth += 1
  try {
    const result = work()
    if (result instanceof Promise) {
      result.catch(() => {})
      throw new Error('A transaction cannot wait: its work has to end within the call.')
    }
    if (outermost) db.exec('COMMIT')
    return result
  } catch (error) {
    if (outermost) rollBack(db)
    throw error
  } finally {
    db.depth -= 1
  }
}

function rollBack(db: Books): void {
  try {
    db.exec('ROLLBACK')
  } catch {
    // SQLite has rolled back by itself; the failure that led here is the one to tell.
  }
}

/** Adds a column to a table of any module. False when the table does not exist yet or has the column already. */
export function addColumn(db: Books, table: string, column: string, declaration: string): boolean {
  if (!hasTable(db, table) || hasColumn(db, table, column)) return false
  db.exec(`ALTER TABLE ${table} ADD COLUMN ${column} ${declaration}`)
  return true
}

export const hasTable = (db: Books, table: string): boolean =>
  value(db, "SELECT 1 FROM sqlite_schema WHERE type = 'table' AND name = ?", table) !== null

export const hasColumn = (db: Books, table: string, column: string): boolean =>
  value(db, 'SELECT 1 FROM pragma_table_info(?) WHERE name = ?', table, column) !== null

/** A company setting, or null when it was never made. */
export const getMeta = (db: Books, key: string): string | null => value(db, 'SELECT value FROM meta WHERE key = ?', key)

/** Keeps a company setting as text; null takes it away, which leaves its default. */
export function setMeta(db: Books, key: string, setting: string | number | null): void {
  if (setting === null) change(db, 'DELETE FROM meta WHERE key = ?', key)
  else change(db, 'INSERT OR REPLACE INTO meta (key, value) VALUES (?, ?)', key, String(setting))
}

/** The date through which the books are closed, or null. */
export const getLockDate = (db: Books): string | null => getMeta(db, 'lock_date')

/** Closes the books through a date. Only null, or `unlockThrough`, opens a closed period again. */
export function setLockDate(db: Books, date: string | null): void {
  const lock = getLockDate(db)
  if (isDate(date) && lock && date < lock) {
    throw new Error(
      `The books are closed through ${lock}. Re-opening an earlier period is a deliberate act: use unlockThrough().`,
    )
  }
  unlockThrough(db, date)
}

/** Moves the lock date anywhere, also back. */
export function unlockThrough(db: Books, date: string | null): void {
  if (date !== null && !isDate(date)) throw new Error('Lock date must be YYYY-MM-DD')
  setMeta(db, 'lock_date', date)
}

/** The last date that this file may post on: the dividing date of an accountant's copy, or null. */
export const getPostCeiling = (db: Books): string | null => getMeta(db, 'post_ceiling')

export function setPostCeiling(db: Books, date: string | null): void {
  if (date !== null && !isDate(date)) throw new Error('A posting ceiling must be YYYY-MM-DD')
  setMeta(db, 'post_ceiling', date)
}
