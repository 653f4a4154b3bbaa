/** The tables of buying: vendors, bills with their lines and payments, and vendors' credit notes. */
import type { Books } from '../ledger/books'
import { migrateInventory } from '../stockroom/tables'

export function migratePayables(db: Books): void {
  db.exec(payables)
  migrateInventory(db)
}

export const migrateVendorCredits = (db: Books): void => void db.exec(credits)

// The indexes by document hold the amounts too: a document's money is then summed without reading a row.
const payables = `
  CREATE TABLE IF NOT EXISTS vendors (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    name TEXT NOT NULL,
    email TEXT NOT NULL DEFAULT '',
    phone TEXT NOT NULL DEFAULT '',
    address TEXT NOT NULL DEFAULT '',
    terms_days INTEGER NOT NULL DEFAULT 30,
    default_account_id INTEGER REFERENCES accounts (id),
    notes TEXT NOT NULL DEFAULT '',
    archived_at TEXT,
    created_at TEXT NOT NULL DEFAULT (datetime('now'))
  );
  CREATE UNIQUE INDEX IF NOT EXISTS ux_vendors_name ON vendors (name);
  CREATE TABLE IF NOT EXISTS bills (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    vendor_id INTEGER NOT NULL REFERENCES vendors (id),
    reference TEXT NOT NULL DEFAULT '',
    bill_date TEXT NOT NULL CHECK (bill_date LIKE '____-__-__'),
    due_date TEXT NOT NULL CHECK (due_date LIKE '____-__-__'),
    status TEXT NOT NULL DEFAULT 'draft' CHECK (status IN ('draft', 'entered', 'void')),
    memo TEXT NOT NULL DEFAULT '',
    entry_id INTEGER REFERENCES journal_entries (id),
    created_at TEXT NOT NULL DEFAULT (datetime('now')),
    entered_at TEXT,
    voided_at TEXT
  );
  CREATE UNIQUE INDEX IF NOT EXISTS ux_bills_vendor_ref ON bills (vendor_id, reference)
    WHERE reference <> '' AND status <> 'void';
  CREATE INDEX IF NOT EXISTS ix_bills_due ON bills (due_date);
  CREATE TABLE IF NOT EXISTS bill_lines (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    bill_id INTEGER NOT NULL REFERENCES bills (id),
    description TEXT NOT NULL DEFAULT '',
    account_id INTEGER NOT NULL REFERENCES accounts (id),
    amount_cents INTEGER NOT NULL CHECK (amount_cents > 0),
    sort_order INTEGER NOT NULL DEFAULT 0
  );
  CREATE INDEX IF NOT EXISTS ix_bill_lines_bill ON bill_lines (bill_id, amount_cents);
  CREATE TABLE IF NOT EXISTS bill_payments (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    bill_id INTEGER NOT NULL REFERENCES bills (id),
    paid_date TEXT NOT NULL CHECK (paid_date LIKE '____-__-__'),
    amount_cents INTEGER NOT NULL CHECK (amount_cents > 0),
    method TEXT NOT NULL DEFAULT '',
    reference TEXT NOT NULL DEFAULT '',
    pay_account_id INTEGER NOT NULL REFERENCES accounts (id),
    entry_id INTEGER REFERENCES journal_entries (id),
    voided INTEGER NOT NULL DEFAULT 0 CHECK (voided IN (0, 1)),
    created_at TEXT NOT NULL DEFAULT (datetime('now'))
  );
  CREATE INDEX IF NOT EXISTS ix_bill_payments_bill ON bill_payments (bill_id, voided, paid_date, amount_cents);
  -- The vendor credits' table is made later, so their id is no foreign key.
  CREATE TABLE IF NOT EXISTS vendor_credit_applications (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    credit_id INTEGER NOT NULL,
    bill_id INTEGER NOT NULL REFERENCES bills (id),
    applied_date TEXT NOT NULL CHECK (applied_date LIKE '____-__-__'),
    amount_cents INTEGER NOT NULL CHECK (amount_cents > 0),
    created_at TEXT NOT NULL DEFAULT (datetime('now'))
  );
  CREATE INDEX IF NOT EXISTS ix_vcredit_app_bill ON vendor_credit_applications (bill_id, applied_date, amount_cents);
  CREATE INDEX IF NOT EXISTS ix_vcredit_app_credit ON vendor_credit_applications (credit_id);
`

const credits = `
  CREATE TABLE IF NOT EXISTS vendor_credits (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    vendor_id INTEGER NOT NULL REFERENCES vendors (id),
    reference TEXT NOT NULL DEFAULT '',
    credit_date TEXT NOT NULL CHECK (credit_date LIKE '____-__-__'),
    status TEXT NOT NULL DEFAULT 'draft' CHECK (status IN ('draft', 'entered', 'void')),
    reason TEXT NOT NULL,
    memo TEXT NOT NULL DEFAULT '',
    entry_id INTEGER REFERENCES journal_entries (id),
    created_at TEXT NOT NULL DEFAULT (datetime('now')),
    entered_at TEXT,
    voided_at TEXT
  );
  CREATE UNIQUE INDEX IF NOT EXISTS ux_vendor_credits_ref ON vendor_credits (vendor_id, reference)
    WHERE reference <> '' AND status <> 'void';
  CREATE TABLE IF NOT EXISTS vendor_credit_lines (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    credit_id INTEGER NOT NULL REFERENCES vendor_credits (id) ON DELETE CASCADE,
    account_id INTEGER NOT NULL REFERENCES accounts (id),
    description TEXT NOT NULL DEFAULT '',
    amount_cents INTEGER NOT NULL CHECK (amount_cents > 0),
    sort_order INTEGER NOT NULL DEFAULT 0
  );
  CREATE INDEX IF NOT EXISTS ix_vendor_credit_lines ON vendor_credit_lines (credit_id, amount_cents);
  CREATE TABLE IF NOT EXISTS vendor_credit_refunds (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    credit_id INTEGER NOT NULL REFERENCES vendor_credits (id),
    refund_date TEXT NOT NULL CHECK (refund_date LIKE '____-__-__'),
    amount_cents INTEGER NOT NULL CHECK (amount_cents > 0),
    method TEXT NOT NULL DEFAULT '',
    reference TEXT NOT NULL DEFAULT '',
    to_account_id INTEGER NOT NULL REFERENCES accounts (id),
    entry_id INTEGER REFERENCES journal_entries (id),
    created_at TEXT NOT NULL DEFAULT (datetime('now'))
  );
  CREATE INDEX IF NOT EXISTS ix_vendor_credit_refunds ON vendor_credit_refunds (credit_id, refund_date, amount_cents);
`
