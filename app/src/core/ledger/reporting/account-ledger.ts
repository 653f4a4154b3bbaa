/** One account line by line, with its running balance. */
import { type AccountRow, accountById, NORMAL_SIDE, onSide } from '../accounts'
import { type Books, rows, value } from '../books'
import { endsOf, type Period, type RowRange, rowRangeOf } from '../ranges'
import { balanceBefore, CLOSING_ENTRIES } from '../totals'

interface LedgerLine {
  entry_id: number
  entry_date: string
  entry_memo: string
  debit_cents: number
  credit_cents: number
  line_memo: string
  /** The account's debits less credits after this line. */
  balance: number
}

export interface AccountLedgerReport {
  account: AccountRow
  opening: number
  lines: LedgerLine[]
  closing: number
  /** The closing balance, positive on the account's normal side. */
  closingNatural: number
}

export interface AccountLedgerOptions extends Period, RowRange {
  /** As an income statement counts: from 0 on, and as if no year had been closed. */
  ofIncome?: boolean | null
}

/** The lines of one account by date. Their balances are right also where only some of the rows are asked for. */
export function accountLedger(db: Books, accountId: number, options: AccountLedgerOptions = {}): AccountLedgerReport {
  const account = accountById(db, accountId)
  if (!account) throw new Error(`No account ${accountId}`)
  const [first, last] = endsOf(options)
  const { limit, offset } = rowRangeOf(options)
  const { ofIncome } = options
  const opening = first && !ofIncome ? balanceBefore(db, [account.id], first) : 0
  const isCounted = ofIncome ? 'entry_id NOT IN (SELECT id FROM closing)' : 'TRUE'
  /** The balance after the first `count` lines of the period; -1 counts all of them. */
  const balanceAfter = (count: number): number =>
    opening +
    (value<number>(
      db,
      `${CLOSING_ENTRIES}
       SELECT SUM(moved) FROM (
         SELECT debit_cents - credit_cents AS moved FROM journal_lines
         WHERE account_id = ? AND dated BETWEEN ? AND ? AND ${isCounted} ORDER BY dated, id LIMIT ?)`,
      account.id,
      first,
      last,
      count,
    ) ?? 0)

  let balance = offset ? balanceAfter(offset) : opening
  const lines = rows<LedgerLine>(
    db,
    `${CLOSING_ENTRIES}
     SELECT e.id AS entry_id, e.entry_date, e.memo AS entry_memo, l.debit_cents, l.credit_cents, l.memo AS line_memo
     FROM journal_lines l JOIN journal_entries e ON e.id = l.entry_id
     WHERE l.account_id = ? AND l.dated BETWEEN ? AND ? AND ${isCounted}
     ORDER BY l.dated, l.id LIMIT ? OFFSET ?`,
    account.id,
    first,
    last,
    limit,
    offset,
  )
  for (const line of lines) {
    balance += line.debit_cents - line.credit_cents
    line.balance = balance
  }
  const closing = balanceAfter(-1)
  return { account, opening, lines, closing, closingNatural: onSide(NORMAL_SIDE[account.type], closing) }
}
