/** Holds every sub-ledger against the account that it is the detail of. A room joins by adding its own here. */
import { type Books, value } from '../src/core/ledger/books'
import { accountTotals } from '../src/core/ledger/totals'
import { apAging } from '../src/core/purchasing/ageing'
import { BILL_SUMS } from '../src/core/purchasing/totals'
import { arAging } from '../src/core/sales/ageing'
import { customerCredit } from '../src/core/sales/credit-notes'
import { CREDIT_SUMS } from '../src/core/sales/credit-totals'
import { salesTaxReport } from '../src/core/sales/sales-tax'
import { statementRun } from '../src/core/sales/statements'
import { INVOICE_SUMS, TAX } from '../src/core/sales/totals'
import { depositCheck } from '../src/core/sales/undeposited'
import { fifoLayers } from '../src/core/stockroom/fifo'
import { listStock, stockCheck } from '../src/core/stockroom/stock'
import { FIRST_DAY, LAST_DAY } from './random-days'

const ledgerOf = (db: Books, code: string, asOf: string): number =>
  accountTotals(db, { to: asOf }).find((account) => account.code === code)?.balance ?? 0

/** A voided invoice keeps the credit that was set against it, which then counts for nothing. */
const creditOnVoidInvoices = (db: Books): number =>
  value(
    db,
    `SELECT IFNULL(SUM(amount_cents), 0) FROM credit_applications a JOIN invoices i ON i.id = a.invoice_id
     WHERE i.status = 'void'`,
  ) ?? 0

/** For each account, what its documents say it holds at a date, and what the ledger says. */
const subLedgers: Record<string, (db: Books, asOf: string) => [documents: number | null, ledger: number]> = {
  receivables: (db, asOf) => [
    value(
      db,
      `SELECT SUM(amount) FROM (
         SELECT (subtotal + ${TAX}) * ((issue_date <= @asOf) - (r.id IS NOT NULL AND r.entry_date <= @asOf)) - paid
           AS amount
         FROM ${INVOICE_SUMS} i LEFT JOIN journal_entries r ON r.reverses_id = i.entry_id WHERE i.entry_id IS NOT NULL
         UNION ALL
         SELECT refunded - (subtotal + ${TAX}) * ((memo_date <= @asOf) - (r.id IS NOT NULL AND r.entry_date <= @asOf))
         FROM ${CREDIT_SUMS} n LEFT JOIN journal_entries r ON r.reverses_id = n.entry_id WHERE n.entry_id IS NOT NULL)`,
      { asOf },
    ),
    ledgerOf(db, '1200', asOf),
  ],
  payables: (db, asOf) => [
    value(
      db,
      `SELECT SUM(total * ((bill_date <= @asOf) - (r.id IS NOT NULL AND r.entry_date <= @asOf)) - paid)
       FROM ${BILL_SUMS} b LEFT JOIN journal_entries r ON r.reverses_id = b.entry_id WHERE b.entry_id IS NOT NULL`,
      { asOf },
    ),
    0 - ledgerOf(db, '2000', asOf),
  ],
  stock: (db, asOf) => [stockCheck(db, { asOf }).rows[0]?.listed ?? 0, ledgerOf(db, '1300', asOf)],
  'undeposited funds': (db, asOf) => {
    const { listed, ledger } = depositCheck(db, { asOf })
    return [listed, ledger]
  },
  // When every payment and void has happened, what is owed is what the ageing and the statements list.
  'receivables ageing': (db) => [
    arAging(db, { asOf: LAST_DAY }).total - customerCredit(db).available - creditOnVoidInvoices(db),
    ledgerOf(db, '1200', LAST_DAY),
  ],
  statements: (db) => [
    statementRun(db, { asOf: LAST_DAY }).totals.due - creditOnVoidInvoices(db),
    ledgerOf(db, '1200', LAST_DAY),
  ],
  'sales tax': (db) => {
    const { expected, ledger } = salesTaxReport(db, { from: FIRST_DAY, to: LAST_DAY }).tieBack
    return [expected, ledger]
  },
  'payables ageing': (db) => [apAging(db, { asOf: LAST_DAY }).total, 0 - ledgerOf(db, '2000', LAST_DAY)],
}

/** Every sub-ledger that does not tie to its account at a date, in words. */
export function disagreements(db: Books, asOf: string): string[] {
  const sums = Object.entries(subLedgers).flatMap(([name, sumsOf]) => {
    const [documents, ledger] = sumsOf(db, asOf)
    return (documents ?? 0) === ledger ? [] : `${name} at ${asOf}: documents ${documents}, ledger ${ledger}`
  })
  const layers = listStock(db, { asOf }).flatMap(({ id, code, onHand }) => {
    const { onHandMilli } = fifoLayers(db, id, asOf)
    return onHandMilli === onHand ? [] : `layers of ${code} at ${asOf}: ${onHandMilli}, on hand ${onHand}`
  })
  return [...sums, ...layers]
}
