/**
 * Holds every sub-ledger against the account that it is the detail of. What the documents come to is worked out here
 * anew, from the bare rows and in plain steps, so that a fault in the program's own sums shows. A room joins by adding
 * its own here.
 */
import { type Books, rows, value } from '../src/core/ledger/books'
import { apAging } from '../src/core/purchasing/ageing'
import { arAging } from '../src/core/sales/ageing'
import { customerCredit } from '../src/core/sales/credit-notes'
import { salesTaxReport } from '../src/core/sales/sales-tax'
import { statementRun } from '../src/core/sales/statements'
import { depositCheck } from '../src/core/sales/undeposited'
import { fifoLayers } from '../src/core/stockroom/fifo'
import { listStock, stockCheck } from '../src/core/stockroom/stock'
import { FIRST_DAY, LAST_DAY } from './random-days'

const sum = (db: Books, sql: string, asked: Record<string, string> = {}): number => value(db, sql, asked) ?? 0

const ledgerOf = (db: Books, code: string, asOf: string): number =>
  sum(
    db,
    `SELECT SUM(debit_cents) - SUM(credit_cents)
     FROM journal_lines l JOIN journal_entries e ON e.id = l.entry_id JOIN accounts a ON a.id = l.account_id
     WHERE a.code = @code AND e.entry_date <= @asOf`,
    { code, asOf },
  )

/** What documents came to at a date: each from its own date until the one on which it was voided. */
function standing(db: Books, documents: string, asOf: string): number {
  const found = rows<{ dated: string; voided: string | null; rate: number; amount: number; taxed: number }>(
    db,
    `SELECT dated, r.entry_date AS voided, rate, SUM(amount) AS amount, SUM(taxed) AS taxed
     FROM (${documents}) LEFT JOIN journal_entries r ON r.reverses_id = entry_id WHERE entry_id IS NOT NULL
     GROUP BY entry_id`,
  )
  let total = 0
  for (const { dated, voided, rate, amount, taxed } of found) {
    const worth = amount + Math.round((taxed * rate) / 10_000)
    if (dated <= asOf) total += worth
    if (voided !== null && voided <= asOf) total -= worth
  }
  return total
}

const INVOICES = `SELECT entry_id, issue_date AS dated, tax_rate_bp AS rate, amount_cents AS amount,
  amount_cents * taxable AS taxed FROM invoices i JOIN invoice_lines l ON l.invoice_id = i.id`
const CREDIT_NOTES = `SELECT entry_id, memo_date AS dated, tax_rate_bp AS rate, amount_cents AS amount,
  amount_cents * taxable AS taxed FROM credit_memos n JOIN credit_memo_lines l ON l.credit_id = n.id`
const BILLS = `SELECT entry_id, bill_date AS dated, 0 AS rate, amount_cents AS amount, 0 AS taxed
  FROM bills b JOIN bill_lines l ON l.bill_id = b.id`
const BANKED = `SELECT entry_id, deposit_date AS dated, 0 AS rate, amount_cents AS amount, 0 AS taxed
  FROM deposits d JOIN deposit_lines l ON l.deposit_id = d.id WHERE payment_id IS NOT NULL`

/** A voided invoice keeps the credit that was set against it, which then counts for nothing. */
const creditOnVoidInvoices = (db: Books): number =>
  sum(
    db,
    `SELECT SUM(amount_cents) FROM credit_applications a JOIN invoices i ON i.id = a.invoice_id
     WHERE i.status = 'void'`,
  )

/** For each account, what its documents say it holds at a date, and what the ledger says. */
const subLedgers: Record<string, (db: Books, asOf: string) => [documents: number, ledger: number]> = {
  receivables: (db, asOf) => [
    standing(db, INVOICES, asOf) -
      standing(db, CREDIT_NOTES, asOf) -
      sum(db, 'SELECT SUM(amount_cents) FROM payments WHERE paid_date <= @asOf', { asOf }) +
      sum(db, 'SELECT SUM(amount_cents) FROM credit_refunds WHERE refund_date <= @asOf', { asOf }),
    ledgerOf(db, '1200', asOf),
  ],
  payables: (db, asOf) => [
    standing(db, BILLS, asOf) -
      sum(db, 'SELECT SUM(amount_cents) FROM bill_payments WHERE voided = 0 AND paid_date <= @asOf', { asOf }),
    0 - ledgerOf(db, '2000', asOf),
  ],
  stock: (db, asOf) => [
    sum(db, 'SELECT SUM(value_cents) FROM stock_moves WHERE moved_on <= @asOf', { asOf }),
    ledgerOf(db, '1300', asOf),
  ],
  'undeposited funds': (db, asOf) => [
    sum(
      db,
      `SELECT SUM(amount_cents) FROM payments p JOIN accounts a ON a.id = p.deposit_account_id
       WHERE a.code = '1100' AND paid_date <= @asOf`,
      { asOf },
    ) - standing(db, BANKED, asOf),
    ledgerOf(db, '1100', asOf),
  ],
  'the check of stock': (db, asOf) => [stockCheck(db, { asOf }).rows[0]?.listed ?? 0, ledgerOf(db, '1300', asOf)],
  // When every payment and void has happened, what is owed or waits is what the reports list.
  'the check of undeposited funds': (db) => [
    depositCheck(db, { asOf: LAST_DAY }).listed,
    ledgerOf(db, '1100', LAST_DAY),
  ],
  'receivables ageing': (db) => [
    arAging(db, { asOf: LAST_DAY }).total - customerCredit(db).available - creditOnVoidInvoices(db),
    ledgerOf(db, '1200', LAST_DAY),
  ],
  statements: (db) => [
    statementRun(db, { asOf: LAST_DAY }).totals.due - creditOnVoidInvoices(db),
    ledgerOf(db, '1200', LAST_DAY),
  ],
  'sales tax': (db) => [
    salesTaxReport(db, { from: FIRST_DAY, to: LAST_DAY }).totals.tax,
    0 - ledgerOf(db, '2200', LAST_DAY),
  ],
  'payables ageing': (db) => [apAging(db, { asOf: LAST_DAY }).total, 0 - ledgerOf(db, '2000', LAST_DAY)],
  'what a class sold': (db) => [
    sum(
      db,
      `SELECT SUM(amount_cents) FROM invoices i JOIN invoice_lines l ON l.invoice_id = i.id
       WHERE status = 'issued' AND IFNULL(l.class_id, i.class_id) = 1`,
    ),
    0 - ofClass(db, 'revenue'),
  ],
  'what a class spent': (db) => [
    sum(
      db,
      `SELECT SUM(amount_cents) FROM bills b JOIN bill_lines l ON l.bill_id = b.id
       WHERE status = 'entered' AND item_id IS NULL AND IFNULL(l.class_id, b.class_id) = 1`,
    ),
    ofClass(db, 'expense'),
  ],
}

const ofClass = (db: Books, type: string): number =>
  sum(
    db,
    `SELECT SUM(debit_cents) - SUM(credit_cents) FROM journal_lines l JOIN accounts a ON a.id = l.account_id
     WHERE l.class_id = 1 AND type = @type`,
    { type },
  )

/** Every sub-ledger that does not tie to its account at a date, in words. */
export function disagreements(db: Books, asOf: string): string[] {
  const sums = Object.entries(subLedgers).flatMap(([name, sumsOf]) => {
    const [documents, ledger] = sumsOf(db, asOf)
    return documents === ledger ? [] : `${name} at ${asOf}: documents ${documents}, ledger ${ledger}`
  })
  const layers = listStock(db, { asOf }).flatMap(({ id, code, onHand }) => {
    const { onHandMilli } = fifoLayers(db, id, asOf)
    return onHandMilli === onHand ? [] : `layers of ${code} at ${asOf}: ${onHandMilli}, on hand ${onHand}`
  })
  return [...sums, ...layers]
}
