/** The tables of what is sold, and of the movements of those items whose stock is counted. */
import { type Migration, makeTables, type Tables } from '../ledger/schema'

export const stock: Tables = {
  items: {
    columns: {
      id: 'INTEGER PRIMARY KEY AUTOINCREMENT',
      code: 'TEXT NOT NULL UNIQUE',
      name: 'TEXT NOT NULL',
      description: "TEXT NOT NULL DEFAULT ''",
      unit_price_cents: 'INTEGER NOT NULL DEFAULT 0 CHECK (unit_price_cents >= 0)',
      revenue_account_id: 'INTEGER NOT NULL REFERENCES accounts (id)',
      taxable: 'INTEGER NOT NULL DEFAULT 1 CHECK (taxable IN (0, 1))',
      archived_at: 'TEXT',
      created_at: "TEXT NOT NULL DEFAULT (datetime('now'))",
      tracked: 'INTEGER NOT NULL DEFAULT 0',
      inventory_account_id: 'INTEGER REFERENCES accounts (id)',
      cogs_account_id: 'INTEGER REFERENCES accounts (id)',
      cost_method: "TEXT NOT NULL DEFAULT 'average'",
    },
  },
  stock_moves: {
    columns: {
      id: 'INTEGER PRIMARY KEY AUTOINCREMENT',
      item_id: 'INTEGER NOT NULL REFERENCES items (id)',
      moved_on: "TEXT NOT NULL CHECK (moved_on LIKE '____-__-__')",
      kind: "TEXT NOT NULL CHECK (kind IN ('open', 'receipt', 'sale', 'adjust', 'return'))",
      qty_milli: 'INTEGER NOT NULL',
      value_cents: 'INTEGER NOT NULL',
      bill_id: 'INTEGER REFERENCES bills (id)',
      invoice_id: 'INTEGER REFERENCES invoices (id)',
      entry_id: 'INTEGER REFERENCES journal_entries (id)',
      note: "TEXT NOT NULL DEFAULT ''",
      created_at: "TEXT NOT NULL DEFAULT (datetime('now'))",
    },
    indexes: {
      // It holds the amounts too: what is on hand is then summed without reading a row.
      ix_stock_moves_item: '(item_id, moved_on, qty_milli, value_cents)',
      ix_stock_moves_invoice: '(invoice_id)',
      ix_stock_moves_bill: '(bill_id)',
    },
  },
}

export const migrateInventory: Migration = (db, found) => makeTables(db, stock, found)
