/** Works out sums directly from the tables, in simple steps, to compare them with the program's own. */
import { type Books, rows, value } from '../src/core/ledger/books'

export const sum = (db: Books, sql: string, asked: Record<string, string | number> = {}): number =>
  value(db, sql, asked) ?? 0

/** SQL that leaves out entries which close a year, and what undoes or restores them: no document belongs to them. */
export const IS_TRADE = `e.id NOT IN (
  WITH RECURSIVE closing (id) AS (
    SELECT id FROM journal_entries WHERE source = 'year_end'
    UNION SELECT r.id FROM closing JOIN journal_entries r ON r.reverses_id = closing.id)
  SELECT id FROM closing)`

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

/** Queries that give the id of a document, and an entry of it or an amount. */
interface OpenDocuments {
  documents: string
  payments: string
  /** The credit set against them by @asOf. */
  credit: string
}

/**
 * What is left of documents at a date: what their entries, and those of their payments, had moved on an account by
 * then, corrections included, less credit. A document with nothing left counts as 0.
 */
export const openOn = (db: Books, code: string, asOf: string, { documents, payments, credit }: OpenDocuments): number =>
  sum(
    db,
    `WITH RECURSIVE posted (document, entry) AS (${documents} UNION ALL ${payments}),
       moved AS (
         SELECT * FROM posted
         UNION SELECT document, id FROM moved JOIN journal_entries ON reverses_id = entry
         UNION SELECT document, replaces FROM moved JOIN journal_entries ON id = entry WHERE replaces IS NOT NULL),
       amounts (document, amount) AS (
         SELECT document, IIF(type = 'asset', debit_cents - credit_cents, credit_cents - debit_cents)
         FROM moved JOIN journal_lines l ON l.entry_id = entry JOIN accounts a ON a.id = l.account_id
         WHERE code = @code AND dated <= @asOf
         UNION ALL
         SELECT document, 0 - amount FROM (${credit}))
     SELECT SUM(MAX(0, left)) FROM (
       SELECT SUM(amount) AS left FROM amounts JOIN (${documents}) d ON d.id = document GROUP BY document)`,
    { code, asOf },
  )
