/**
 * What documents and accounts come to, worked out from the bare rows and in plain steps: so that a fault in the program's
 * own sums shows.
 */
import { type Books, rows, value } from '../src/core/ledger/books'

export const sum = (db: Books, sql: string, asked: Record<string, string | number> = {}): number =>
  value(db, sql, asked) ?? 0

/** What closing a year moves is no business of any document's. Nor is what takes that back. */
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

/** The same without what was paid over from it by hand, and without what came over from another program. */
export const documentedOn = (db: Books, code: string, asOf: string): number =>
  ledgerOf(db, code, asOf) -
  sum(
    db,
    `SELECT SUM(debit_cents) - SUM(credit_cents)
     FROM journal_lines l JOIN journal_entries e ON e.id = l.entry_id JOIN accounts a ON a.id = l.account_id
     WHERE a.code = @code AND e.entry_date <= @asOf AND e.source IN ('manual', 'import')`,
    { code, asOf },
  )

/** What lines of the first class have moved on an account. */
export const classOn = (db: Books, code: string): number =>
  sum(
    db,
    `SELECT SUM(debit_cents) - SUM(credit_cents) FROM journal_lines l JOIN accounts a ON a.id = l.account_id
     WHERE l.class_id = 1 AND code = @code`,
    { code },
  )

/** What documents came to at a date: each from its own date until the one on which it was voided. */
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
