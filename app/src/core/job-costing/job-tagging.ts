/**
 * Assigns documents and lines to jobs. This changes no entry. A job on a document stays on the document only: the lines
 * that it posts carry none.
 */
import { oneOf } from '../input'
import { existingJob } from '../jobs/jobs'
import { type Books, rows, update, value } from '../ledger/books'
import { type LinesOfEntry, tagLines } from '../ledger/tagging'
import { PAID_LINES } from '../payroll/pay/paid-lines'

export const JOB_TAGGED = ['estimates', 'invoices', 'bills', 'journal_lines', 'pay_run_lines'] as const

export interface JobTag {
  table: (typeof JOB_TAGGED)[number]
  id: number
  /** Null removes the job. */
  jobId: number | null
}

const tableOf = (given: JobTag['table']) => oneOf(given, JOB_TAGGED, `Nothing on ${given} can carry a job`)

/** The job of a document or a line; null when it has none. */
export const jobOn = (db: Books, { table, id }: Pick<JobTag, 'table' | 'id'>): number | null =>
  value(db, `SELECT job_id FROM ${tableOf(table)} WHERE id = ?`, id)

export function tagToJob(db: Books, { table: given, id, jobId }: JobTag): true {
  const table = tableOf(given)
  const found = update(db, table, id, { job_id: idOf(db, jobId) })
  if (!found) throw new Error(`No ${table.replace(/s$/, '')} ${id}`)
  return true
}

/** The job of an entry; null when it has none. */
export const jobOfEntry = (db: Books, entryId: number): number | null =>
  value(db, 'SELECT job_id FROM journal_lines WHERE entry_id = ? AND job_id IS NOT NULL ORDER BY id LIMIT 1', entryId)

/** Assigns the lines of an entry to a job, and returns their number. */
export const tagEntryToJob = (db: Books, { jobId, ...entry }: LinesOfEntry & { jobId: number | null }): number =>
  tagLines(db, entry, 'job_id', idOf(db, jobId))

const idOf = (db: Books, jobId: number | null): number | null => (jobId == null ? null : existingJob(db, jobId).id)

/** A document that counts for jobs but is assigned to none. */
interface TaggableDocument {
  id: number
  number: string
  date: string
  who: string
  amount: number
  /** The job of the quote or the hours from which the document was made; null when there is none, or more than one. */
  fromJobId: number | null
}

/** SQL for the jobs of the documents from which an unassigned document `d` was made. */
const MADE_FROM = {
  invoice: `
    SELECT job_id FROM estimates WHERE invoice_id = d.id
    UNION SELECT e.job_id FROM estimate_invoices b JOIN estimates e ON e.id = b.estimate_id WHERE b.invoice_id = d.id
    UNION SELECT job_id FROM time_entries WHERE invoice_id = d.id`,
  bill: 'SELECT NULL AS job_id',
  estimate: 'SELECT NULL AS job_id',
}

/** SQL for the one job that all rows share; NULL when they differ or some have none. */
const ONLY_JOB = 'IIF(MIN(job_id) = MAX(job_id) AND COUNT(job_id) = COUNT(*), MIN(job_id), NULL)'

/** The names of the columns for each kind of document, and which documents count for a job. */
const DOCUMENTS = {
  invoice: { number: 'number', date: 'issue_date', party: 'customer', counts: "status = 'issued'" },
  bill: { number: 'reference', date: 'bill_date', party: 'vendor', counts: "status = 'entered'" },
  estimate: { number: 'number', date: 'estimate_date', party: 'customer', counts: "status <> 'declined'" },
}

/** The newest documents without a job, of each kind. */
export function taggable(db: Books, { limit }: { limit?: number | null } = {}) {
  const newest = (kind: keyof typeof DOCUMENTS): TaggableDocument[] => {
    const { number, date, party, counts } = DOCUMENTS[kind]
    return rows(
      db,
      `SELECT d.id, d.${number} AS number, d.${date} AS date, p.name AS who,
         IFNULL((SELECT SUM(amount_cents) FROM ${kind}_lines WHERE ${kind}_id = d.id), 0) AS amount,
         (SELECT ${ONLY_JOB} FROM (${MADE_FROM[kind]})) AS fromJobId
       FROM (SELECT * FROM ${kind}s WHERE job_id IS NULL AND ${counts} ORDER BY ${date} DESC, id DESC LIMIT ?) d
         JOIN ${party}s p ON p.id = d.${party}_id
       ORDER BY date DESC, d.id DESC`,
      limit ?? 100,
    )
  }
  return { invoices: newest('invoice'), bills: newest('bill'), estimates: newest('estimate') }
}

/**
 * The newest lines of pay runs without a job. They show people's pay, so they have an operation and a right of their
 * own.
 */
export const taggablePay = (db: Books, { limit }: { limit?: number | null } = {}): TaggableDocument[] =>
  rows(
    db,
    `SELECT p.id, IIF(p.job = '', 'Pay run ' || p.run_id, p.job) AS number, p.pay_date AS date, w.name AS who,
       gross + burden AS amount,
       (SELECT ${ONLY_JOB} FROM time_entries WHERE pay_run_line_id = p.id) AS fromJobId
     FROM ${PAID_LINES} p JOIN workers w ON w.id = p.worker_id
     WHERE p.id IN (
       SELECT l.id FROM pay_run_lines l JOIN pay_runs r ON r.id = l.run_id
       WHERE l.job_id IS NULL AND r.status = 'posted' ORDER BY r.pay_date DESC, l.id DESC LIMIT ?)
     ORDER BY p.pay_date DESC, p.id DESC`,
    limit ?? 100,
  )
