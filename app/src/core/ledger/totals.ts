/** The total of every account over a period, from which all reports are made. */
import { type AccountRow, everyAccount } from './accounts'
import { type Books, rows, value } from './books'
import { endsOf, FIRST_DATE, LAST_DATE, type Period } from './ranges'
import { isReversed, withReversals } from './replacements'

/** An account with its debits less its credits. */
export interface AccountTotal extends Pick<AccountRow, 'id' | 'code' | 'name' | 'type'> {
  balance: number
}

/** Debits less credits by account id. */
type Balances = Map<number, number>

/** Every account in the order of its number, archived or not, with what moved on it in the period. */
export const accountTotals = (db: Books, period: Period): AccountTotal[] =>
  withBalances(everyAccount(db), balances(db, period))

/**
 * As `accountTotals`, but as if no year had been closed: closing a year empties its revenue and expense accounts,
 * and would leave nothing to say about what was earned in it.
 */
export const accountTotalsBeforeClosing = (db: Books, period: Period): AccountTotal[] =>
  withBalances(everyAccount(db), less(balances(db, period), closingBalances(db, period)))

export const withBalances = (accounts: AccountRow[], sums: Balances): AccountTotal[] =>
  accounts.map(({ id, code, name, type }) => ({ id, code, name, type, balance: sums.get(id) ?? 0 }))

/** Sums one account after the other, since the index keeps the lines of each account together. */
function balances(db: Books, period: Period): Balances {
  const [first, last] = endsOf(period)
  // Over all dates, it is quicker not to compare them.
  const within = first === FIRST_DATE && last === LAST_DATE ? '' : 'AND dated BETWEEN @first AND @last'
  return toMap(
    rows(
      db,
      `SELECT id AS account_id,
         (SELECT IFNULL(SUM(debit_cents - credit_cents), 0) FROM journal_lines WHERE account_id = accounts.id ${within})
           AS balance
       FROM accounts`,
      { first, last },
    ),
  )
}

/** What closing the years has moved: the entries that close one, and all that undo or restore such an entry. */
const closingBalances = (db: Books, period: Period): Balances =>
  toMap(
    rows(
      db,
      `${CLOSING_ENTRIES}
       SELECT l.account_id, SUM(l.debit_cents - l.credit_cents) AS balance
       FROM closing CROSS JOIN journal_lines l ON l.entry_id = closing.id
       WHERE l.dated BETWEEN ? AND ? GROUP BY l.account_id`,
      ...endsOf(period),
    ),
  )

/** Begins a query: `closing` holds the entries that close a year, and all that undo or restore such an entry. */
export const CLOSING_ENTRIES = `WITH RECURSIVE ${withReversals('closing', "source = 'year_end'")}`

/** The day of the first money in the books; null if there is none. Documents may be older, and mistakes do not count. */
export const firstMoney = (db: Books): string | null =>
  value(
    db,
    `SELECT MIN((SELECT dated FROM journal_lines l JOIN journal_entries e ON e.id = entry_id
                 WHERE account_id = a.id AND reverses_id IS NULL AND NOT ${isReversed('e')} ORDER BY dated LIMIT 1))
     FROM accounts a WHERE cash_like = 1`,
  )

/** The combined balance of some accounts before a date. */
export const balanceBefore = (db: Books, accountIds: number[], date: string): number =>
  value(
    db,
    `SELECT SUM(debit_cents - credit_cents) FROM journal_lines
     WHERE account_id IN (SELECT value FROM json_each(?)) AND dated < ?`,
    JSON.stringify(accountIds),
    date,
  ) ?? 0

/** The balance of an account, or the combined one of several, at the end of a day. */
export const balanceThrough = (db: Books, accounts: number | number[], date: string): number =>
  balanceBefore(db, [accounts].flat(), date + LAST_DATE)

/** How much an entry has moved on an account, debits less credits. */
export const movedOn = (db: Books, entryId: number | null, accountId: number): number =>
  value(
    db,
    'SELECT SUM(debit_cents - credit_cents) FROM journal_lines WHERE entry_id = ? AND account_id = ?',
    entryId,
    accountId,
  ) ?? 0

interface BalanceRow {
  account_id: number
  balance: number
}

const toMap = (found: BalanceRow[]): Balances => new Map(found.map((sum) => [sum.account_id, sum.balance]))

const less = (sums: Balances, others: Balances): Balances =>
  new Map([...sums].map(([id, sum]) => [id, sum - (others.get(id) ?? 0)]))
