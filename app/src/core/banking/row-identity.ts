/** What the rows of a statement are known by, so that each comes in once, however often the bank tells of it. */
import { addDays, daysBetween } from '../dates'
import { shaOfText } from '../fingerprint'
import { type Books, rows, value } from '../ledger/books'
import { normalizeMemo } from '../ledger/warnings'
import type { StatementRow } from './statement-rows'

/** A row with what it is known by for good. */
export interface IdentifiedRow extends StatementRow {
  hash: string
  /** Whether it has come in before. */
  isKnown: boolean
  /** Whether the bank has given its number to another transaction before. */
  isNumberedAgain: boolean
}

/** A transaction may settle this much later than the bank first told of it. */
const SETTLING_DAYS = 10

/** Tells the new rows of an account from those that have come in before, with a feed or with a file. */
export function identified(db: Books, accountId: number, told: StatementRow[], isFed: boolean): IdentifiedRow[] {
  const asked = JSON.stringify([accountId, isFed, value(db, 'SELECT MAX(id) FROM bank_rows')])
  const last = identifiedLast.get(told)
  if (last?.db === db && last.asked === asked) return last.found
  const found = identify(db, accountId, told, isFed)
  identifiedLast.set(told, { db, asked, found })
  return found
}

/**
 * What was found of the rows that somebody looks at. As long as no others have come in, it is still true when these do: to
 * tell thousands apart takes as long as to write them down, and others wait for both.
 */
const identifiedLast = new WeakMap<StatementRow[], { db: Books; asked: string; found: IdentifiedRow[] }>()

function identify(db: Books, accountId: number, told: StatementRow[], isFed: boolean): IdentifiedRow[] {
  const counted = withOccurrences(accountId, told)
  const known = cameBefore(db, counted)
  const numbers = isFed ? numbersFed(db, accountId, told) : new Set<string>()
  return counted.map((each) => {
    const { hash, isKnown, isNumberedAgain } = identityOf(db, accountId, each, known)
    const wasFed = numbers.has(each.reference)
    known.set(hash, each)
    // In a feed the number says all: the bank may word a transaction anew, and correct its day and its amount.
    if (isFed && each.reference) numbers.add(each.reference)
    return { ...each, hash, isKnown: isKnown || wasFed, isNumberedAgain }
  })
}

type Movement = Pick<StatementRow, 'date' | 'amount'>

/** The rows that have the same hashes, looked up all at once: one by one they are many. */
const cameBefore = (db: Books, counted: HashedRow[]): Map<string, Movement> =>
  new Map(
    rows<Movement & { hash: string }>(
      db,
      `SELECT row_sha256 AS hash, txn_date AS date, amount_cents AS amount
       FROM json_each(?) CROSS JOIN bank_rows ON row_sha256 = value`,
      JSON.stringify(counted.map(({ hash }) => hash)),
    ).map(({ hash, ...movement }) => [hash, movement]),
  )

/** The numbers that feeds of the account have brought before. */
const numbersFed = (db: Books, accountId: number, told: StatementRow[]): Set<string> =>
  new Set(
    rows<{ reference: string }>(
      db,
      `SELECT reference FROM json_each(?) CROSS JOIN bank_rows r ON reference = value AND reference <> ''
         CROSS JOIN import_batches b ON b.id = r.batch_id
       WHERE r.account_id = ? AND file_sha256 = ''`,
      JSON.stringify(told.map(({ reference }) => reference)),
      accountId,
    ).map(({ reference }) => reference),
  )

/**
 * Some banks use their numbers again. A row whose number is known from another amount, or from a day long before, is
 * another transaction, and its identity takes both along.
 */
function identityOf(db: Books, accountId: number, told: HashedRow, known: Map<string, Movement>) {
  const { hash, fitid, date, amount } = told
  const first = known.get(hash)
  if (!first || !fitid || isSame(first, told)) return { hash, isKnown: first !== undefined, isNumberedAgain: false }
  const hashOn = (day: string) => rowHash(accountId, { ...told, fitid: [fitid, amount, day].join('\0') }, 1)
  const days = Array.from({ length: 2 * SETTLING_DAYS + 1 }, (_, n) => addDays(date, n - SETTLING_DAYS) ?? date)
  const hashes = days.map(hashOn)
  const before = hashes.find((other) => known.has(other)) ?? storedAmong(db, hashes)
  return { hash: before ?? hashOn(date), isKnown: before !== null, isNumberedAgain: true }
}

const storedAmong = (db: Books, hashes: string[]): string | null =>
  value(
    db,
    'SELECT row_sha256 FROM json_each(?) CROSS JOIN bank_rows ON row_sha256 = value LIMIT 1',
    JSON.stringify(hashes),
  )

const isSame = (one: Movement, other: Movement): boolean =>
  one.amount === other.amount && Math.abs(daysBetween(one.date, other.date) ?? 0) <= SETTLING_DAYS

export type HashedRow = StatementRow & { hash: string }

/**
 * Gives each row what it is known by, so that the same statement can come in again and adds nothing. Equal rows of one
 * statement are counted: two coffees on one day are two rows, today and when they come again.
 */
export function withOccurrences(accountId: number, rows: StatementRow[]): HashedRow[] {
  const times = new Map<string, number>()
  return rows.map((row) => {
    const content = contentOf(row)
    const occurrence = (times.get(content) ?? 0) + 1
    times.set(content, occurrence)
    return { ...row, hash: rowHash(accountId, row, occurrence) }
  })
}

/** The hashes in the books decide what has come in already, so this never changes. */
export const rowHash = (accountId: number, row: StatementRow, occurrence: number): string =>
  shaOfText([accountId, contentOf(row), ...(row.fitid ? [] : [occurrence])].join('\0'))

const contentOf = ({ fitid, date, description, amount, reference }: StatementRow): string =>
  (fitid ? ['fitid', fitid] : [date, normalizeMemo(description), amount, reference]).join('\0')
