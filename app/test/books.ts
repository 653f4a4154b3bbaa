/** Books to test with. */
import { createAccount } from '../src/core/ledger/accounts'
import { type Books, openCompany } from '../src/core/ledger/books'
import { DEFAULT_COA } from '../src/core/ledger/seed-coa'
import { migrateAll } from '../src/core/migrations'

/** A new company in memory, with every table and the default chart of accounts. */
export function newBooks(path = ':memory:'): Books {
  const db = openCompany(path)
  migrateAll(db)
  for (const account of DEFAULT_COA) createAccount(db, account)
  return db
}
