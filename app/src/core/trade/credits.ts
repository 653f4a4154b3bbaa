/** What credit notes to customers and credits from vendors have in common. */
import { textFrom } from '../input'
import { type Books, rows } from '../ledger/books'
import { type Mendable, withMendingDay } from './voiding'

export const requireReason = (reason: unknown): string =>
  textFrom(reason, 'Say what the credit is for. A credit nobody explained is a credit nobody can audit').trim()

export interface CreditUsed {
  applied: number
  refunded: number
  /** Applied and refunded together. */
  used: number
  /** The credit that can still be used; 0 for a note that is not posted, or void. */
  remaining: number
}

export function creditUsed(
  total: number,
  { applied, refunded }: Pick<CreditUsed, 'applied' | 'refunded'>,
  isInBooks: boolean,
): CreditUsed {
  const used = applied + refunded
  return { applied, refunded, used, remaining: isInBooks ? total - used : 0 }
}

/** Credit that was set against an invoice or a bill. */
export interface AppliedCredit {
  id: number
  credit_number: string
  applied_date: string
  amount_cents: number
}

export interface NamedAccount {
  account_code: string
  account_name: string
}

/**
 * The rows of a table that belong to a credit note, sorted by one column, and each with the account that another column
 * refers to.
 */
export const rowsOfCredit = <Row>(
  db: Books,
  table: string,
  { creditId, account, order }: { creditId: number; account: string; order: string },
): (Row & NamedAccount)[] =>
  rows(
    db,
    `SELECT r.*, a.code AS account_code, a.name AS account_name FROM ${table} r JOIN accounts a ON a.id = r.${account}
     WHERE r.credit_id = ? ORDER BY r.${order}, r.id`,
    creditId,
  )

/** The refunds of a credit note, each with the account on which its money moved. */
export const refundsOfCredit = <Refund extends { refund_date: string }>(
  db: Books,
  table: string,
  asked: { creditId: number; account: string },
): (Refund & NamedAccount & Mendable)[] =>
  withMendingDay(db, rowsOfCredit<Refund>(db, table, { ...asked, order: 'refund_date' }), 'refund_date')
