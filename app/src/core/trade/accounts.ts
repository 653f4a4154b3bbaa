/** Finds the accounts that sales and purchases post to. */
import { type AccountRow, existingAccount } from '../ledger/accounts'
import type { Books } from '../ledger/books'
import { codeFor } from '../ledger/own-accounts'

/**
 * Accounts to post to in place of the usual ones. From outside, only the one for what is owed on a recurring bill can
 * be chosen.
 */
export interface OtherAccounts {
  arCode?: string | null
  apCode?: string | null
  taxCode?: string | null
}

/** The account for what customers owe. */
export const receivablesAccount = (db: Books, { arCode }: OtherAccounts = {}): AccountRow =>
  existingAccount(db, arCode ?? codeFor(db, 'receivables'), 'Accounts Receivable')

/** The account for what the business owes its vendors. */
export const payablesAccount = (db: Books, { apCode }: OtherAccounts = {}): AccountRow =>
  existingAccount(db, apCode ?? codeFor(db, 'payables'), 'Accounts Payable')

/** The account for sales tax that was charged and not yet paid to the state. */
export const taxAccount = (db: Books, { taxCode }: OtherAccounts = {}): AccountRow =>
  existingAccount(db, taxCode ?? codeFor(db, 'salesTax'), 'Sales Tax Payable')

/** Refuses an account that no money can be paid from. */
export function checkPaysOut({ code, type }: AccountRow): void {
  if (type !== 'asset' && type !== 'liability') {
    throw new Error(`Money has to come out of a bank account or a card, but ${code} is ${type}`)
  }
}
