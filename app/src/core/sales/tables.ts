/** The tables of selling: customers, items, invoices with their lines and payments, credit notes, and deposits. */
import type { Books } from '../ledger/books'
import { migrateInventory } from '../stockroom/tables'
import { LINE_COLUMNS } from './lines'
import { ensureUndeposited } from './undeposited'

export function migrateSales(db: Books): void {
  db.exec(sales)
  migrateInventory(db)
}

export const migrateCredits = (db: Books): void => void db.exec(credits)

export function migrateDeposits(db: Books): void {
  db.exec(deposits)
  ensureUndeposited(db)
}

// The indexes by document hold the amounts too: a document's money is then summed without reading a row.
const sales = `
  CREATE TABLE IF NOT EXISTS customers (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    name TEXT NOT NULL,
    email TEXT NOT NULL DEFAULT '',
    phone TEXT NOT NULL DEFAULT '',
    address TEXT NOT NULL DEFAULT '',
    terms_days INTEGER NOT NULL DEFAULT 30,
    notes TEXT NOT NULL DEFAULT '',
    archived_at TEXT,
    created_at TEXT NOT NULL DEFAULT (datetime('now'))
  );
  CREATE UNIQUE INDEX IF NOT EXISTS ux_customers_name ON customers (name);
  CREATE TABLE IF NOT EXISTS items (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    code TEXT NOT NULL UNIQUE,
    name TEXT NOT NULL,
    description TEXT NOT NULL DEFAULT '',
    unit_price_cents INTEGER NOT NULL DEFAULT 0 CHECK (unit_price_cents >= 0),
    revenue_account_id INTEGER NOT NULL REFERENCES accounts (id),
    taxable INTEGER NOT NULL DEFAULT 1 CHECK (taxable IN (0, 1)),
    archived_at TEXT,
    created_at TEXT NOT NULL DEFAULT (datetime('now'))
  );
  CREATE TABLE IF NOT EXISTS invoices (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    number TEXT NOT NULL UNIQUE,
    customer_id INTEGER NOT NULL REFERENCES customers (id),
    issue_date TEXT NOT NULL CHECK (issue_date LIKE '____-__-__'),
    due_date TEXT NOT NULL CHECK (due_date LIKE '____-__-__'),
    status TEXT NOT NULL DEFAULT 'draft' CHECK (status IN ('draft', 'issued', 'void')),
    tax_rate_bp INTEGER NOT NULL DEFAULT 0 CHECK (tax_rate_bp >= 0),
    memo TEXT NOT NULL DEFAULT '',
    entry_id INTEGER REFERENCES journal_entries (id),
    pdf_path TEXT,
    created_at TEXT NOT NULL DEFAULT (datetime('now')),
    issued_at TEXT,
    voided_at TEXT
  );
  CREATE INDEX IF NOT EXISTS ix_invoices_customer ON invoices (customer_id, issue_date);
  CREATE INDEX IF NOT EXISTS ix_invoices_date ON invoices (issue_date);
  CREATE INDEX IF NOT EXISTS ix_invoices_status ON invoices (status, issue_date);
  CREATE INDEX IF NOT EXISTS ix_invoices_entry ON invoices (entry_id);
  CREATE TABLE IF NOT EXISTS invoice_lines (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    invoice_id INTEGER NOT NULL REFERENCES invoices (id), ${LINE_COLUMNS}
  );
  CREATE INDEX IF NOT EXISTS ix_invoice_lines ON invoice_lines (invoice_id, taxable, amount_cents);
  CREATE TABLE IF NOT EXISTS payments (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    invoice_id INTEGER NOT NULL REFERENCES invoices (id),
    paid_date TEXT NOT NULL CHECK (paid_date LIKE '____-__-__'),
    amount_cents INTEGER NOT NULL CHECK (amount_cents > 0),
    method TEXT NOT NULL DEFAULT '',
    reference TEXT NOT NULL DEFAULT '',
    deposit_account_id INTEGER NOT NULL REFERENCES accounts (id),
    entry_id INTEGER REFERENCES journal_entries (id),
    created_at TEXT NOT NULL DEFAULT (datetime('now'))
  );
  CREATE INDEX IF NOT EXISTS ix_payments_invoice ON payments (invoice_id, paid_date, amount_cents);
  CREATE INDEX IF NOT EXISTS ix_payments_deposit_account ON payments (deposit_account_id);
  -- The credit notes' table is made later, so their id is no foreign key.
  CREATE TABLE IF NOT EXISTS credit_applications (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    credit_id INTEGER NOT NULL,
    invoice_id INTEGER NOT NULL REFERENCES invoices (id),
    applied_date TEXT NOT NULL CHECK (applied_date LIKE '____-__-__'),
    amount_cents INTEGER NOT NULL CHECK (amount_cents > 0),
    created_at TEXT NOT NULL DEFAULT (datetime('now'))
  );
  CREATE INDEX IF NOT EXISTS ix_credit_app_credit ON credit_applications (credit_id);
  CREATE INDEX IF NOT EXISTS ix_credit_app_invoice ON credit_applications (invoice_id, applied_date, amount_cents);
`

const credits = `
  CREATE TABLE IF NOT EXISTS credit_memos (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    number TEXT NOT NULL UNIQUE,
    customer_id INTEGER NOT NULL REFERENCES customers (id),
    memo_date TEXT NOT NULL CHECK (memo_date LIKE '____-__-__'),
    kind TEXT NOT NULL CHECK (kind IN ('credit', 'writeoff')),
    status TEXT NOT NULL DEFAULT 'draft' CHECK (status IN ('draft', 'issued', 'void')),
    tax_rate_bp INTEGER NOT NULL DEFAULT 0 CHECK (tax_rate_bp >= 0),
    reason TEXT NOT NULL,
    memo TEXT NOT NULL DEFAULT '',
    entry_id INTEGER REFERENCES journal_entries (id),
    pdf_path TEXT,
    created_at TEXT NOT NULL DEFAULT (datetime('now')),
    issued_at TEXT,
    voided_at TEXT
  );
  CREATE INDEX IF NOT EXISTS ix_credit_memos_customer ON credit_memos (customer_id);
  CREATE INDEX IF NOT EXISTS ix_credit_memos_entry ON credit_memos (entry_id);
  CREATE TABLE IF NOT EXISTS credit_memo_lines (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    credit_id INTEGER NOT NULL REFERENCES credit_memos (id) ON DELETE CASCADE, ${LINE_COLUMNS}
  );
  CREATE INDEX IF NOT EXISTS ix_credit_memo_lines ON credit_memo_lines (credit_id, taxable, amount_cents);
  CREATE TABLE IF NOT EXISTS credit_refunds (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    credit_id INTEGER NOT NULL REFERENCES credit_memos (id),
    refund_date TEXT NOT NULL CHECK (refund_date LIKE '____-__-__'),
    amount_cents INTEGER NOT NULL CHECK (amount_cents > 0),
    method TEXT NOT NULL DEFAULT '',
    reference TEXT NOT NULL DEFAULT '',
    from_account_id INTEGER NOT NULL REFERENCES accounts (id),
    entry_id INTEGER REFERENCES journal_entries (id),
    created_at TEXT NOT NULL DEFAULT (datetime('now'))
  );
  CREATE INDEX IF NOT EXISTS ix_credit_refunds ON credit_refunds (credit_id, refund_date, amount_cents);
`

// A line repeats that its deposit is void, because the index which lets a payment be banked only once has to know.
const deposits = `
  CREATE TABLE IF NOT EXISTS deposits (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    deposit_date TEXT NOT NULL CHECK (deposit_date LIKE '____-__-__'),
    bank_account_id INTEGER NOT NULL REFERENCES accounts (id),
    memo TEXT NOT NULL DEFAULT '',
    reference TEXT NOT NULL DEFAULT '',
    entry_id INTEGER REFERENCES journal_entries (id),
    status TEXT NOT NULL DEFAULT 'posted' CHECK (status IN ('posted', 'void')),
    void_entry_id INTEGER REFERENCES journal_entries (id),
    void_reason TEXT NOT NULL DEFAULT '',
    voided_at TEXT,
    created_at TEXT NOT NULL DEFAULT (datetime('now'))
  );
  CREATE TABLE IF NOT EXISTS deposit_lines (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    deposit_id INTEGER NOT NULL REFERENCES deposits (id),
    payment_id INTEGER REFERENCES payments (id),
    account_id INTEGER REFERENCES accounts (id),
    description TEXT NOT NULL DEFAULT '',
    amount_cents INTEGER NOT NULL CHECK (amount_cents > 0),
    sort_order INTEGER NOT NULL DEFAULT 0,
    voided INTEGER NOT NULL DEFAULT 0 CHECK (voided IN (0, 1)),
    CHECK ((payment_id IS NULL) <> (account_id IS NULL))
  );
  CREATE INDEX IF NOT EXISTS ix_deposit_lines_deposit ON deposit_lines (deposit_id, amount_cents);
  CREATE INDEX IF NOT EXISTS ix_deposit_lines_payment ON deposit_lines (payment_id, deposit_id);
  CREATE UNIQUE INDEX IF NOT EXISTS ux_deposit_line_payment ON deposit_lines (payment_id)
    WHERE payment_id IS NOT NULL AND voided = 0;
`
