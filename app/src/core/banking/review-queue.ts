/** The rows that came from the bank, as they are listed: those that wait for a person, and what became of the others. */
import { addDays } from '../dates'
import { type Books, row, rows, value } from '../ledger/books'
import type { RowRange } from '../ledger/ranges'
import { DAYS_APART } from './importing'

export interface BankRow {
  id: number
  batch_id: number
  account_id: number
  txn_date: string
  description: string
  reference: string
  amount_cents: number
  row_sha256: string
  /** "ignored" is a row that was set aside. */
  status: 'new' | 'posted' | 'ignored'
  suggested_account_id: number | null
  suggestion_reason: string
  entry_id: number | null
  note: string
  created_at: string
  receipt_document_id: number | null
}

export interface ListedBankRow extends BankRow {
  account_code: string
  account_name: string
  suggested_code: string | null
  suggested_name: string | null
}

export interface BankRowOptions extends Pick<RowRange, 'limit'> {
  /** Those that wait when nobody says; all when it is empty. */
  status?: BankRow['status'] | '' | null
  accountId?: number | null
  batchId?: number | null
}

/** In the order of their days. */
export function listBankRows(db: Books, options: BankRowOptions = {}): ListedBankRow[] {
  const { status = 'new', accountId, batchId, limit } = options
  // Only a plain comparison is answered by an index.
  return rows(
    db,
    `SELECT r.*, a.code AS account_code, a.name AS account_name, s.code AS suggested_code, s.name AS suggested_name
     FROM bank_rows r JOIN accounts a ON a.id = r.account_id LEFT JOIN accounts s ON s.id = r.suggested_account_id
     WHERE ${status ? 'r.status = @status' : 'TRUE'} AND ${accountId ? 'r.account_id = @accountId' : 'TRUE'}
       AND ${batchId ? 'r.batch_id = @batchId' : 'TRUE'}
     ORDER BY r.txn_date, r.id LIMIT @limit`,
    {
      status: status || null,
      accountId: accountId ?? null,
      batchId: batchId ?? null,
      limit: limit ?? 500,
    },
  )
}

export interface RowToReview extends ListedBankRow {
  /** The memo of the entry that has the money of a waiting row already. */
  booked_as: string | null
}

export const rowsToReview = (db: Books, options?: BankRowOptions): RowToReview[] =>
  listBankRows(db, options).map((row) => ({ ...row, booked_as: row.status === 'new' ? bookedAs(db, row) : null }))

/** Somebody has typed it, or a document made it. What a statement brought before is another movement, however alike. */
const bookedAs = (db: Books, { account_id, txn_date, amount_cents }: BankRow): string | null =>
  value(
    db,
    `SELECT e.memo FROM journal_lines l CROSS JOIN journal_entries e ON e.id = l.entry_id
     WHERE l.account_id = ? AND l.dated BETWEEN ? AND ? AND l.debit_cents - l.credit_cents = ?
       AND e.source <> 'import' AND e.reverses_id IS NULL
       AND NOT EXISTS (SELECT 1 FROM journal_entries WHERE reverses_id = e.id)
     LIMIT 1`,
    account_id,
    addDays(txn_date, -DAYS_APART),
    addDays(txn_date, DAYS_APART),
    amount_cents,
  )

export function existingBankRow(db: Books, id: number): BankRow {
  const found = row<BankRow>(db, 'SELECT * FROM bank_rows WHERE id = ?', id)
  if (!found) throw new Error(`No imported row ${id}`)
  return found
}

export interface ListedBatch {
  id: number
  source_name: string
  account_id: number
  file_sha256: string
  row_count: number
  skipped: number
  note: string
  created_at: string
  code: string
  name: string
  /** How many of its rows still wait. */
  still_new: number
}

/** The newest first. */
export const importBatches = (db: Books, { limit }: Pick<RowRange, 'limit'> = {}): ListedBatch[] =>
  rows(
    db,
    `SELECT b.*, a.code, a.name,
       (SELECT COUNT(*) FROM bank_rows WHERE batch_id = b.id AND status = 'new') AS still_new
     FROM import_batches b JOIN accounts a ON a.id = b.account_id ORDER BY b.id DESC LIMIT ?`,
    limit ?? 50,
  )

export interface QueueCounts {
  waiting: number
  posted: number
  ignored: number
}

/** How many rows of every account wait, and how many were dealt with. */
export const importQueue = (db: Books): QueueCounts =>
  row<QueueCounts>(
    db,
    `SELECT COUNT(*) FILTER (WHERE status = 'new') AS waiting, COUNT(*) FILTER (WHERE status = 'posted') AS posted,
       COUNT(*) FILTER (WHERE status = 'ignored') AS ignored
     FROM bank_rows`,
  ) as QueueCounts
