/** The account that holds what the business owes its vendors. */
import { type AccountRow, accountByCode } from '../ledger/accounts'
import type { Books } from '../ledger/books'

export function payablesAccount(db: Books, apCode?: string | null): AccountRow {
  const code = apCode ?? '2000'
  const account = accountByCode(db, code)
  if (!account) throw new Error(`No Accounts Payable account numbered ${code}`)
  return account
}
