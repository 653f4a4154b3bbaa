/** The stock ledger's table, and the columns that items and bill lines carry for it. */
import { addColumn, type Books } from '../ledger/books'

/** Runs whenever one of the tables it adds to may be new: a file can have the selling side without the buying side. */
export function migrateInventory(db: Books): void {
  addColumn(db, 'items', 'tracked', 'INTEGER NOT NULL DEFAULT 0')
  addColumn(db, 'items', 'inventory_account_id', 'INTEGER REFERENCES accounts (id)')
  addColumn(db, 'items', 'cogs_account_id', 'INTEGER REFERENCES accounts (id)')
  addColumn(db, 'items', 'cost_method', "TEXT NOT NULL DEFAULT 'average'")
  // No foreign key: SQLite would then refuse every bill line in a file without items.
  addColumn(db, 'bill_lines', 'item_id', 'INTEGER')
  addColumn(db, 'bill_lines', 'qty_milli', 'INTEGER')
  db.exec(schema)
}

// The index by item holds the amounts too: what is on hand is then summed without reading a row.
const schema = `
  CREATE TABLE IF NOT EXISTS stock_moves (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    item_id INTEGER NOT NULL REFERENCES items (id),
    moved_on TEXT NOT NULL CHECK (moved_on LIKE '____-__-__'),
    kind TEXT NOT NULL CHECK (kind IN ('open', 'receipt', 'sale', 'adjust', 'return')),
    qty_milli INTEGER NOT NULL,
    value_cents INTEGER NOT NULL,
    bill_id INTEGER REFERENCES bills (id),
    invoice_id INTEGER REFERENCES invoices (id),
    entry_id INTEGER REFERENCES journal_entries (id),
    note TEXT NOT NULL DEFAULT '',
    created_at TEXT NOT NULL DEFAULT (datetime('now'))
  );
  CREATE INDEX IF NOT EXISTS ix_stock_moves_item ON stock_moves (item_id, moved_on, qty_milli, value_cents);
  CREATE INDEX IF NOT EXISTS ix_stock_moves_invoice ON stock_moves (invoice_id);
  CREATE INDEX IF NOT EXISTS ix_stock_moves_bill ON stock_moves (bill_id);
`
