/** The accounts that selling and buying post to when nobody names others. */
import { type AccountRow, existingAccount } from '../ledger/accounts'
import type { Books } from '../ledger/books'
import { USUAL } from '../ledger/seed-coa'

/** Holds what customers owe. */
export const receivablesAccount = (db: Books, code?: string | null): AccountRow =>
  existingAccount(db, code ?? USUAL.receivables, 'Accounts Receivable')

/** Holds what the business owes its vendors. */
export const payablesAccount = (db: Books, code?: string | null): AccountRow =>
  existingAccount(db, code ?? USUAL.payables, 'Accounts Payable')

/** Holds the sales tax that was charged and is still to be paid over. */
export const taxAccount = (db: Books, code?: string | null): AccountRow =>
  existingAccount(db, code ?? USUAL.salesTax, 'Sales Tax Payable')

/** Refuses an account that no money can be paid from. */
export function checkPaysOut({ code, type }: AccountRow): void {
  if (type !== 'asset' && type !== 'liability') {
    throw new Error(`Money has to come out of a bank account or a card, but ${code} is ${type}`)
  }
}
