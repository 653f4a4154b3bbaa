/** Books for the tests. */

import { migrateAll } from '../src/core/all-rooms/all-tables'
import { createAccount } from '../src/core/ledger/accounts'
import { type Books, type Steps, transact } from '../src/core/ledger/books'
import { DEFAULT_COA } from '../src/core/ledger/seed-coa'
import { openCompany } from '../src/core/ledger/storage/company-file'
import type { LineInput } from '../src/core/sales/lines'

/** A new company in memory, with all tables and the usual chart of accounts. */
export function newBooks(path = ':memory:'): Books {
  const db = openCompany(path)
  migrateAll(db)
  for (const account of DEFAULT_COA) createAccount(db, account)
  return db
}

/** Does long work at a stretch, where nobody else waits. */
export const atOnce = <Result>(db: Books, work: Steps<Result>): Result =>
  transact(db, () => {
    let step = work.next()
    while (!step.done) step = work.next()
    return step.value
  })

/** A line of an invoice or another sales document. */
export const work = (unitPrice: number, more: Partial<LineInput> = {}): LineInput => ({
  description: 'Work',
  unitPrice,
  revenueAccountCode: '4000',
  ...more,
})
