/** Works out sums directly from the tables, in simple steps, to compare them with the program's own. */
import { type Books, rows, value } from '../src/core/ledger/books'

export const sum = (db: Books, sql: string, asked: Record<string, string | number> = {}): number =>
  value(db, sql, asked) ?? 0

/** SQL that leaves out entries which close a year, and their reversals: no document belongs to them. */
export const IS_TRADE = `e.source <> 'year_end' AND NOT EXISTS (
  SELECT 1 FROM journal_entries c WHERE c.id = e.reverses_id AND c.source = 'year_end')`

export const ledgerOf = (db: Books, code: string, asOf: string): number =>
  sum(
    db,
    `SELECT SUM(debit_cents) - SUM(credit_cents)
     FROM journal_lines l JOIN journal_entries e ON e.id = l.entry_id JOIN accounts a ON a.id = l.account_id
     WHERE a.code = @code AND e.entry_date <= @asOf AND ${IS_TRADE}`,
    { code, asOf },
  )

/** Like `ledgerOf`, but without entries that were typed by hand or imported. */
export const documentedOn = (db: Books, code: string, asOf: string): number =>
  ledgerOf(db, code, asOf) -
  sum(
    db,
    `SELECT SUM(debit_cents) - SUM(credit_cents)
     FROM journal_lines l JOIN journal_entries e ON e.id = l.entry_id JOIN accounts a ON a.id = l.account_id
     WHERE a.code = @code AND e.entry_date <= @asOf AND e.source IN ('manual', 'import')`,
    { code, asOf },
  )

/** The balance of an account, counting only lines of the first class. */
export const classOn = (db: Books, code: string): number =>
  sum(
    db,
    `SELECT SUM(debit_cents) - SUM(credit_cents) FROM journal_lines l JOIN accounts a ON a.id = l.account_id
     WHERE l.class_id = 1 AND code = @code`,
    { code },
  )

/** The sum of documents at a date. Each counts from its own date until the date on which it was voided. */
export function standing(db: Books, documents: string, asOf: string): number {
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
