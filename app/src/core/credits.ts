/**
 * What credit notes have in common, those given to customers and those had from vendors: their tables, and the checks
 * that both sides make.
 */
import { isDate } from './dates'
import { textOf } from './input'
import { type AccountRow, type AccountType, accountByCode } from './ledger/accounts'
import type { Books } from './ledger/books'
import { LINE_COLUMNS } from './sales/lines'

export function requireDate(date: unknown, what: string): string {
  const text = textOf(date)
  if (!isDate(text)) throw new Error(`${what} must be a date, as YYYY-MM-DD`)
  return text
}

export function requireReason(reason: unknown): string {
  const text = textOf(reason).trim()
  if (!text) throw new Error('Say what the credit is for. A credit nobody explained is a credit nobody can audit')
  return text
}

/** The first account that exists among some numbers, and that has the type when one is asked for. */
export function pickAccount(db: Books, codes: string[], what: string, type?: AccountType): AccountRow {
  for (const code of codes) {
    const account = accountByCode(db, code)
    if (account && (!type || account.type === type)) return account
  }
  throw new Error(`No account for ${what}. Looked for ${codes.join(' or ')}.`)
}

export const migrateCredits = (db: Books): void => void db.exec(schema)

// As with invoices and bills, the indexes by credit note hold the amounts too.
const schema = `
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
