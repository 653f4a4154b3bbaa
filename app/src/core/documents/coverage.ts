/** Reports how much of the spending has a document, such as a receipt, and what is missing. */
import { centsFrom } from '../input'
import { type Books, row, rows } from '../ledger/books'
import { percentOf } from '../ledger/money'
import { accountIfAny } from '../ledger/own-accounts'
import { endsOf, isGiven, type Period } from '../ledger/ranges'
import { isReversed } from '../ledger/replacements'
import type { Duty } from '../ledger/seed-coa'

/** Smaller amounts need no receipt, unless the caller says otherwise. */
export const THRESHOLD_CENTS = 7500

interface CoverageRequest extends Period {
  thresholdCents?: number | null
}

interface MissingReceipt {
  entry_id: number
  entry_date: string
  memo: string
  source: string
  amount_cents: number
}

/** Spending without a document, the largest first. Without a limit, all of it is listed. */
export const missingReceipts = (
  db: Books,
  {
    receivableCode,
    limit,
    ...request
  }: CoverageRequest & { receivableCode?: string | null; limit?: number | null } = {},
): MissingReceipt[] =>
  rows(
    db,
    `${spendingIn(request)}
     SELECT entry_id, entry_date, memo, source, amount_cents FROM spending WHERE NOT is_documented
     ORDER BY amount_cents DESC, entry_date DESC, entry_id DESC LIMIT @limit`,
    { ...boundsOf(db, request, receivableCode), limit: limit ?? -1 },
  )

interface Coverage {
  total: number
  documented: number
  missing: number
  missingCents: number
  percent: number
}

/** Counts the entries that spent money, and those among them that have a document. */
export function documentCoverage(db: Books, request: CoverageRequest = {}): Coverage {
  const { total, documented, missingCents } = row<Pick<Coverage, 'total' | 'documented' | 'missingCents'>>(
    db,
    `${spendingIn(request)}
     SELECT COUNT(*) AS total, IFNULL(SUM(is_documented), 0) AS documented,
       IFNULL(SUM(amount_cents) FILTER (WHERE NOT is_documented), 0) AS missingCents FROM spending`,
    boundsOf(db, request),
  ) ?? { total: 0, documented: 0, missingCents: 0 }
  const missing = total - documented
  return { total, documented, missing, missingCents, percent: percentOf(documented, total) ?? 100 }
}

/**
 * Defines `spending` for a query: the entries of a period that paid for something. Left out are transfers, receipts of
 * money, reversed entries, what the owner paid in, what was there before the books began, and entries that the program
 * posts by itself, such as depreciation. People post some of these by hand, too. The plus before `account_id` makes SQLite read
 * one index once, instead of going account by account.
 */
const spendingIn = ({ from }: Period): string => `
  WITH bought AS (
    SELECT entry_id, SUM(debit_cents) AS amount_cents FROM journal_lines
    WHERE debit_cents > 0 ${isGiven(from) ? AMONG_THOSE_OF_THE_PERIOD : ''}
      AND (+account_id IN (SELECT id FROM accounts WHERE type = 'expense')
        OR +account_id IN (SELECT id FROM accounts WHERE type = 'asset' AND cash_like = 0 AND code <> @receivableCode)
          AND NOT ${IS_EARNED})
    GROUP BY entry_id HAVING amount_cents >= @thresholdCents
  ),
  spending AS (
    SELECT e.id AS entry_id, e.entry_date, e.memo, e.source, amount_cents,
      e.id IN (SELECT target_id FROM document_links WHERE target_type = 'entry') AS is_documented
    FROM bought JOIN journal_entries e ON e.id = entry_id
    WHERE e.entry_date BETWEEN @first AND @last
      AND e.source NOT IN ('payment', 'deposit', 'writeoff', 'reversal', 'cogs', 'stock', 'build',
                           'payroll', 'payroll-import', 'depreciation', 'disposal', 'year_end')
      AND NOT ${isReversed('e')}
      AND e.id NOT IN (SELECT entry_id FROM journal_lines WHERE (credit_cents > 0 OR account_id = @capital)
                       AND account_id IN (SELECT id FROM accounts WHERE type = 'equity'))
      AND ${IS_PAID_FOR}
  )`

/** Where all that is credited is an asset that is no money, something was written off or used up, and nothing bought. */
const IS_PAID_FOR = `EXISTS (
  SELECT 1 FROM journal_lines WHERE entry_id = e.id AND credit_cents > 0 AND +account_id IN (
    SELECT id FROM accounts WHERE type <> 'asset' OR cash_like = 1 OR id IN (@undeposited, @cardClearing)))`

/** Takings may wait in an account that is no money yet, as when a card terminal pays out the day after. */
const IS_EARNED = `EXISTS (
  SELECT 1 FROM journal_lines AS earned WHERE earned.entry_id = journal_lines.entry_id AND earned.credit_cents > 0
    AND earned.account_id IN (SELECT id FROM accounts WHERE type = 'revenue'))`

/** Looks up the lines entry by entry. For a few months, that is much quicker than reading all lines. */
const AMONG_THOSE_OF_THE_PERIOD =
  'AND entry_id IN (SELECT id FROM journal_entries WHERE entry_date BETWEEN @first AND @last)'

function boundsOf(db: Books, { thresholdCents, ...period }: CoverageRequest, receivableCode?: string | null) {
  const [first, last] = endsOf(period)
  const idOf = (duty: Duty) => accountIfAny(db, duty)?.id ?? 0
  return {
    first,
    last,
    thresholdCents: centsFrom(thresholdCents ?? THRESHOLD_CENTS, 'The least amount must be whole cents'),
    receivableCode: receivableCode ?? accountIfAny(db, 'receivables')?.code ?? '',
    capital: idOf('capital'),
    undeposited: idOf('undeposited'),
    cardClearing: idOf('cardClearing'),
  }
}
