/** Moves records that have an account only because of what it did for the program, once another account does that. */
import type { AccountRow } from '../ledger/accounts'
import { type Books, change, value } from '../ledger/books'
import { accountFor } from '../ledger/own-accounts'
import type { Purpose } from '../ledger/seed-coa'

/** Goods and things whose cost or value is on an account keep it. */
const isUnused = (account: string) => `NOT EXISTS (SELECT 1 FROM journal_lines WHERE account_id = ${account})`

/** Where such records are, and which of them may move. */
const RECORDED: Partial<Record<Purpose, [table: string, column: string, which?: string]>> = {
  wages: ['workers', 'expense_account_id', "kind = 'employee'"],
  subcontractors: ['workers', 'expense_account_id', "kind = 'contractor'"],
  bankCharges: ['card_links', 'fee_account_id'],
  depreciation: ['fixed_assets', 'expense_account_id'],
  costOfSales: ['items', 'cogs_account_id', isUnused('cogs_account_id')],
  inventory: ['items', 'inventory_account_id', isUnused('inventory_account_id')],
  equipment: ['fixed_assets', 'asset_account_id', isUnused('asset_account_id')],
  accumulatedDepreciation: ['fixed_assets', 'accum_account_id', isUnused('accum_account_id')],
}

/** Moves them to the account that does it now. */
export function followTo(db: Books, purpose: Purpose, { id }: AccountRow): void {
  const [table, column, which = 'true'] = RECORDED[purpose] ?? []
  if (!table || value(db, `SELECT 1 FROM ${table} WHERE ${column} = ? AND ${which} LIMIT 1`, id) === null) return
  change(db, `UPDATE ${table} SET ${column} = ? WHERE ${column} = ? AND ${which}`, accountFor(db, purpose).id, id)
}
