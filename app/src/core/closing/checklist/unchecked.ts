/** What nobody has held against a paper: accounts without a statement, and spending without a receipt. */
import { missingReceipts } from '../../documents/coverage'
import { type Books, rows } from '../../ledger/books'
import { plainMoney } from '../../ledger/money'
import { LAST_DATE } from '../../ledger/ranges'
import type { Check, Found } from './check'

/** The accounts that no finished reconciliation covers through a day, of those that `which` names in SQL. */
const unreconciled = (db: Books, through: string, which: string): Found[] =>
  rows(
    db,
    `SELECT id, reconciled AS date,
       code || ' ' || name || IFNULL(', reconciled only to ' || reconciled, ', never reconciled') AS what
     FROM (SELECT a.*, (SELECT MAX(statement_date) FROM reconciliations
                        WHERE account_id = a.id AND status = 'finalized') AS reconciled FROM accounts a) money
     WHERE archived_at IS NULL AND IFNULL(reconciled, '') < @through AND ${which} ORDER BY code`,
    { through },
  )

const HAS_MONEY = `(
  cash_like = 1 AND EXISTS (SELECT 1 FROM journal_lines WHERE account_id = money.id AND dated <= @through))`

export const UNCHECKED = {
  unreconciled_accounts: {
    find: (db, { through }) => unreconciled(db, through, HAS_MONEY),
    one: 'A money account is not reconciled through this date',
    more: 'money accounts are not reconciled through this date',
    detail:
      'Closing without reconciling means the books agree with themselves but nobody has checked them against the bank.',
    screen: 'reconcile',
  },
  /** Cards, and accounts without entries, of which the bank has told since their last statement. */
  unchecked_accounts: {
    find: (db, { through }) =>
      unreconciled(
        db,
        through,
        `NOT ${HAS_MONEY} AND (cash_like = 1 OR type = 'liability') AND EXISTS (
           SELECT 1 FROM bank_rows
           WHERE account_id = money.id AND txn_date > IFNULL(reconciled, '') AND txn_date <= @through)`,
      ),
    one: 'Imported rows of an account were not checked against a statement',
    more: 'accounts have imported rows that were not checked against a statement',
    detail: 'Only a statement tells whether all of them are there.',
    screen: 'reconcile',
  },
  missing_receipts: {
    // Closed periods are not listed again. The joined text sorts after the lock date and before the next day.
    find: (db, { after, through, thresholdCents }) =>
      missingReceipts(db, { from: after && after + LAST_DATE, to: through, thresholdCents }).map(
        ({ entry_id: id, entry_date: date, memo, amount_cents: cents }) => ({
          id,
          date,
          what: memo || '(no memo)',
          cents,
        }),
      ),
    one: '1 transaction still need a receipt',
    more: 'transactions still need a receipt',
    detail: (sum, { thresholdCents }) =>
      `${sum} of spending over ${plainMoney(thresholdCents)} with nothing attached. Closing does not stop you attaching receipts afterwards: a document is evidence, not a posting.`,
    screen: 'journal',
  },
} satisfies Record<string, Check>
