/**
 * The statement file that somebody has chosen and not yet imported. It is kept here and known by a token: however long it
 * is, only what a person looks at leaves the engine, and what is imported is read from the file itself.
 */
import { basename } from 'node:path'
import { compareDates } from '../dates'
import { shaOfBytes, shaOfText } from '../fingerprint'
import { oneOf, wholeNumber } from '../input'
import type { Books } from '../ledger/books'
import { sumOf } from '../ledger/money'
import type { DateOrder, DateOrderGuess } from '../table-files/dates'
import { inspectWorkbook, type WorkbookInspection } from '../table-files/workbook'
import { readChosenFile } from '../text-file'
import { commitImport, type ImportResult, previewImport } from './importing'
import { looksLikeOfx, type OfxStatement, parseOfx } from './ofx'
import type { ColumnMapping } from './statement-columns'
import { holdsDate } from './statement-dates'
import { dateOrderIn, inspectFile, inspectRows, type StatementInspection, type StatementTable } from './statement-files'
import { normalizeRows, type ReadTable, type StatementRow } from './statement-rows'
import { statementText } from './statement-text'

interface HeldText {
  kind: 'csv'
  table: StatementInspection
}

interface HeldSheet {
  kind: 'sheet'
  table: StatementTable & Pick<WorkbookInspection, 'sheet' | 'sheetNames'>
}

interface HeldOfx {
  kind: 'ofx'
  statements: OfxStatement[]
  /** The place of the one that is to be imported. */
  chosen: number
}

type Held = { fileSha: string } & (HeldText | HeldSheet | HeldOfx)
type HeldFile = Held & { token: string; sourceName: string }

/** One for each company: another that is chosen takes its place. */
const held = new WeakMap<Books, HeldFile>()

/** Reads a file and keeps it, and tells what can be known before anybody says which column is which. */
export function pickStatement(db: Books, path: string) {
  const sourceName = basename(path)
  const token = `${Date.now()}-${Math.random().toString(36).slice(2, 10)}`
  const file: HeldFile = { token, sourceName, ...readStatementFile(path) }
  held.set(db, file)
  const { kind } = file
  if (kind === 'ofx') {
    const statements = file.statements.map((statement, index) => ({
      index,
      label: labelOf(statement),
      rowCount: statement.rows.length,
    }))
    return { token, kind, sourceName, statements, ...chosenOf(file) }
  }
  const { rows, ...known } = file.table
  return { token, kind, ...known, dateOrders: dateOrdersIn(file.table), sourceName }
}

/** How each column writes its dates: a person may choose another one, which does it otherwise. */
const dateOrdersIn = (table: StatementTable): DateOrderGuess[] =>
  table.columns.map((_, column) =>
    dateOrderIn(table, table.sample.some((cells) => holdsDate(cells[column] ?? '')) ? column : null),
  )

function readStatementFile(path: string): Held {
  const bytes = readChosenFile(path)
  if (/\.xlsx$/i.test(path)) {
    const { rows, ...sheets } = inspectWorkbook(bytes)
    return { kind: 'sheet', fileSha: shaOfBytes(bytes), table: { ...inspectRows(rows), ...sheets } }
  }
  const text = statementText(bytes)
  const fileSha = shaOfText(text)
  if (/\.(ofx|qfx)$/i.test(path) || looksLikeOfx(text)) {
    return { kind: 'ofx', fileSha, statements: parseOfx(text), chosen: 0 }
  }
  return { kind: 'csv', fileSha, table: inspectFile(text) }
}

/** Chooses another statement of an OFX file that holds several. */
export function chooseOfxStatement(db: Books, { token, index }: { token: string; index: number }) {
  const file = heldFile(db, token)
  if (file.kind !== 'ofx') throw new Error(GONE)
  file.chosen = Math.min(Math.max(wholeNumber(index) ?? 0, 0), file.statements.length - 1)
  return { token: file.token, kind: file.kind, ...chosenOf(file) }
}

function chosenOf({ statements, chosen }: HeldOfx) {
  const statement = statements[chosen] as OfxStatement
  const { rows, errors, accountType, accountId, start, end, balance, balanceDate } = statement
  return {
    chosen,
    account: { type: accountType, last4: accountId.slice(-4), from: start, to: end, balance, balanceDate },
    rowCount: rows.length,
    errors: errors.slice(0, 20),
    sample: rows.slice(0, 10).map(shown),
  }
}

/** "CHECKING ····4410, 2026-10-01 to 2026-10-31". */
const labelOf = ({ accountType, kind, accountId, start, end }: OfxStatement): string =>
  `${accountType || kind}${accountId && ` ····${accountId.slice(-4)}`}${start && end ? `, ${start} to ${end}` : ''}`

const shown = ({ date, description, amount }: StatementRow) => ({ date, description, amount })

const GONE = 'That file is no longer open. Choose it again.'

function heldFile(db: Books, token: string): HeldFile {
  const file = held.get(db)
  if (!file || file.token !== token) throw new Error(GONE)
  return file
}

/** How a file is to be read, and which account it is the statement of. OFX says by itself where everything stands. */
export interface StatementReading {
  token: string
  accountId: number
  mapping?: Partial<ColumnMapping> | null
  /** An order, or what the file itself tells of it: that is then held against the dates of the column. */
  dateOrder?: DateOrder | DateOrderGuess | null
  flipSign?: boolean | null
}

/** What importing the file would do, and what a person holds against the paper before. */
export function previewStatement(db: Books, reading: StatementReading) {
  const file = heldFile(db, reading.token)
  const { closingCents, isOneSided, ...read } = readHeld(file, reading)
  const { toImport, looksLikeExisting, errors, ...preview } = previewImport(db, reading.accountId, read)
  const sample = toImport.slice(0, 12)
  return {
    ...preview,
    errors: errors.slice(0, 50),
    errorsTotal: errors.length,
    sample: sample.map(shown),
    /** The same amounts for the other answer, when only a person can tell which way the money went. */
    otherwise: isOneSided ? amountsOtherwise(file, reading, sample) : null,
    looksLikeExisting: looksLikeExisting
      .slice(0, 12)
      .map(({ entryId, entryMemo, ...row }) => ({ ...shown(row), entryId, entryMemo })),
    statement: { ...totalsOf(read.rows), closingCents },
  }
}

function amountsOtherwise(file: HeldFile, reading: StatementReading, rows: StatementRow[]): number[] {
  const turned = new Map(
    readHeld(file, { ...reading, flipSign: !reading.flipSign }).rows.map((row) => [row.line, row.amount]),
  )
  return rows.map(({ line, amount }) => turned.get(line) ?? amount)
}

/** Of all rows in the file, those that are here already among them. */
function totalsOf(rows: StatementRow[]) {
  const days = rows.map(({ date }) => date).sort(compareDates)
  return {
    inCents: sumOf(rows, ({ amount }) => Math.max(amount, 0)),
    outCents: sumOf(rows, ({ amount }) => Math.max(-amount, 0)),
    from: days[0] ?? null,
    to: days.at(-1) ?? null,
  }
}

/** Imports the file, and lets go of it once its rows are in. */
export function commitStatement(db: Books, { note, ...reading }: StatementReading & { note?: string }): ImportResult {
  const file = heldFile(db, reading.token)
  const { rows } = readHeld(file, reading)
  const { sourceName, fileSha } = file
  const result = commitImport(db, { accountId: reading.accountId, rows, sourceName, fileSha, note })
  held.delete(db)
  return result
}

function readHeld(file: HeldFile, { mapping, dateOrder, flipSign }: StatementReading): ReadTable {
  const flips = flipSign === true
  if (file.kind === 'ofx') {
    const { rows, errors, balance: closingCents } = file.statements[file.chosen] as OfxStatement
    const signed = flips ? rows.map((row) => ({ ...row, amount: -row.amount })) : rows
    return { rows: signed, errors, closingCents, isOneSided: false }
  }
  const columns = columnsFrom(mapping)
  return normalizeRows(file.table.rows, columns, {
    dateOrder: orderFrom(dateOrder, file.table, columns),
    flipSign: flips,
  })
}

/** An order that the dates leave open is the one that the window begins with. */
function orderFrom(
  dateOrder: StatementReading['dateOrder'],
  table: StatementTable,
  { date }: ColumnMapping,
): DateOrder {
  const isGuess = typeof dateOrder === 'object' && dateOrder !== null && 'order' in dateOrder
  return oneOf(
    isGuess ? (dateOrderIn(table, date).order ?? dateOrder.order ?? 'mdy') : dateOrder,
    ['dmy', 'mdy', 'ymd'],
    'Say whether the dates are day first or month first before going on.',
  )
}

function columnsFrom(mapping: StatementReading['mapping']): ColumnMapping {
  const column = (field: keyof ColumnMapping) => wholeNumber(mapping?.[field])
  return {
    date: column('date'),
    description: column('description'),
    amount: column('amount'),
    debit: column('debit'),
    credit: column('credit'),
    direction: column('direction'),
    fee: column('fee'),
    reference: column('reference'),
    balance: column('balance'),
  }
}
