/** The account that holds what customers owe. */
import { type AccountRow, accountByCode } from '../ledger/accounts'
import type { Books } from '../ledger/books'

export function receivablesAccount(db: Books, arCode?: string | null): AccountRow {
  const code = arCode ?? '1200'
  const account = accountByCode(db, code)
  if (!account) throw new Error(`No Accounts Receivable account numbered ${code}`)
  return account
}
