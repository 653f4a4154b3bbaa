/** What credit notes to customers and credits from vendors have in common. */
import { textFrom } from '../input'
import { type Books, rows } from '../ledger/books'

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

/** The lines of a credit note in the order of the paper, each with the account that one of its columns refers to. */
export const linesOfCredit = <Line>(
  db: Books,
  table: string,
  account: string,
  creditId: number,
): (Line & NamedAccount)[] =>
  rows(
    db,
    `SELECT l.*, a.code AS account_code, a.name AS account_name FROM ${table} l JOIN accounts a ON a.id = l.${account}
     WHERE l.credit_id = ? ORDER BY l.sort_order, l.id`,
    creditId,
  )
