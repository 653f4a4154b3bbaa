/** The tables of the ledger: settings, accounts and the journal, then budgets and classes. */
import { addColumn, type Books, hasColumn, value } from './books'

export function migrateLedger(db: Books): void {
  db.exec(ledger)
  indexLines(db)
}

const ledger = `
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
}

export const migrateBudgets = (db: Books): void => void db.exec(budgets)

const budgets = `
  CREATE TABLE IF NOT EXISTS budgets (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    name TEXT NOT NULL,
    year INTEGER NOT NULL,
    note TEXT NOT NULL DEFAULT '',
    created_at TEXT NOT NULL DEFAULT (datetime('now')),
    UNIQUE (name, year)
  );
  CREATE TABLE IF NOT EXISTS budget_lines (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    budget_id INTEGER NOT NULL REFERENCES budgets (id),
    account_id INTEGER NOT NULL REFERENCES accounts (id),
    period TEXT NOT NULL CHECK (period LIKE '____-__'),
    amount_cents INTEGER NOT NULL,
    UNIQUE (budget_id, account_id, period)
  );
  CREATE INDEX IF NOT EXISTS ix_budget_lines ON budget_lines (budget_id, period);
`

/** The tables whose rows can carry a class. */
export const CLASS_TAGGED = [
  'invoices',
  'invoice_lines',
  'bills',
  'bill_lines',
  'estimates',
  'estimate_lines',
  'credit_memos',
  'credit_memo_lines',
  'vendor_credits',
  'checks',
  'pay_run_lines',
  'deposits',
  'journal_lines',
  'fixed_assets',
  'purchase_orders',
  'po_lines',
  'recurring',
] as const

export function migrateClasses(db: Books): void {
  db.exec(classes)
  for (const table of CLASS_TAGGED) addColumn(db, table, 'class_id', 'INTEGER REFERENCES classes (id)')
  for (const [index, table] of [
    ['ix_lines_class', 'journal_lines'],
    ['ix_invoice_lines_class', 'invoice_lines'],
    ['ix_bill_lines_class', 'bill_lines'],
  ] as const) {
    if (hasColumn(db, table, 'class_id')) db.exec(`CREATE INDEX IF NOT EXISTS ${index} ON ${table} (class_id)`)
  }
}

const classes = `
  CREATE TABLE IF NOT EXISTS classes (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    code TEXT NOT NULL UNIQUE,
    name TEXT NOT NULL,
    parent_id INTEGER REFERENCES classes (id),
    note TEXT NOT NULL DEFAULT '',
    archived_at TEXT,
    created_at TEXT NOT NULL DEFAULT (datetime('now'))
  );
  CREATE INDEX IF NOT EXISTS ix_classes_parent ON classes (parent_id);
`
