/** Reads QuickBooks' reports of unpaid invoices or bills: a detailed aging, or a list of open documents. */
import { parseAmount } from '../../table-files/amounts'
import { type DateOrder, detectDateOrder, toIsoDate } from '../../table-files/dates'
import { normalise, readTable, type Table } from '../../table-files/headings'
import type { LineProblem } from '../problems'
import { type Column, columnUnder, isTotal, listed, NO_HEADINGS } from './report-columns'

export interface OpenItem {
  /** The customer or the vendor. */
  name: string
  /** Its number in QuickBooks; may be empty, like both dates. */
  number: string
  date: string
  dueDate: string
  /** Cents that are still to be paid. */
  amount: number
  line: number
}

/** What the total of the open documents leaves out: rows that are no such documents, and rows that cannot be read. */
export interface LeftOut {
  credits: number
  /** Cents, below 0. */
  creditTotal: number
  unreadable: number
  undated: number
  otherTypes: number
}

export interface OpenItemsRead {
  items: OpenItem[]
  /** Credits and payments that are set against no document yet, each with what is left of it. Empty unless asked for. */
  credits: OpenItem[]
  /** Whether all of them are of the other kind: the report of what vendors are owed was chosen for customers, perhaps. */
  isOther: boolean
  leftOut: LeftOut
  problems: LineProblem[]
}

export function parseOpenItemsCsv(
  text: string,
  document: 'invoice' | 'bill',
  { withCredits = false } = {},
): OpenItemsRead {
  const leftOut: LeftOut = { credits: 0, creditTotal: 0, unreadable: 0, undated: 0, otherTypes: 0 }
  const table = readTable(text)
  const rows = table && rowsOf(table)
  if (!rows)
    return { items: [], credits: [], isOther: false, leftOut, problems: [table ? withoutColumns(table) : NO_HEADINGS] }

  const items: OpenItem[] = []
  const credits: OpenItem[] = []
  const problems: LineProblem[] = []
  const dates = [...rows.map(({ date }) => date), ...rows.map(({ dueDate }) => dueDate)]
  const order = detectDateOrder(dates.filter((date) => date !== null)).order ?? 'mdy'
  for (const row of rows) {
    const credit = withCredits && readCredit(row, order)
    if (credit) {
      credits.push(credit)
      continue
    }
    const item = readItem(row, order, document, leftOut)
    if (typeof item === 'string') problems.push({ line: row.line, what: item })
    else if (item) items.push(item)
  }
  const unpaid = rows.filter(({ type }) => UNPAID.test(type))
  const other = document === 'bill' ? 'invoice' : 'bill'
  const isOther = unpaid.length > 0 && unpaid.every(({ type }) => type.includes(other))
  return { items, credits, isOther, leftOut, problems }
}

const withoutColumns = ({ headerLine, columns }: Table): LineProblem => ({
  line: headerLine,
  what: `this file needs a name column and an open balance column; it has ${listed(columns, 'nothing readable')}`,
})

/** A row of a report with its owner's name. The cells are as written. */
interface ReportRow {
  line: number
  name: string
  number: string
  type: string
  balance: string
  /** Null where the report has no such column. */
  date: string | null
  dueDate: string
}

/** The rows of a report, each with its owner's name; null when there is no column for names or for balances. */
function rowsOf({ columns: headings, rows }: Table): ReportRow[] | null {
  const column = (...words: string[]) => columnUnder(headings, words)
  const group = besideHeadings(headings)
  const isGrouped = rows.some(({ cells }) => group(cells))
  const owner =
    column('name', 'customer', 'vendor', 'payee', 'customer full name', 'vendor full name') ??
    column('supplier', 'client', 'debtor', 'creditor') ??
    (isGrouped && group)
  // Beside what is still owed, many reports have the whole amount of the document.
  const balance =
    column('open balance', 'open amount', 'amount due', 'outstanding', 'amount outstanding', 'still owed', 'unpaid') ??
    column('balance') ??
    column('amount')
  if (!owner || !balance) return null
  const date = column('date', 'transaction date', 'txn date', 'invoice date', 'bill date')
  const dueDate = column('due date', 'due')
  const number =
    column('num', 'number', 'no', 'doc num', 'invoice number', 'ref no', 'reference') ??
    column('invoice no', 'bill no', 'bill number')
  const kind = column('transaction type', 'type')

  const found: ReportRow[] = []
  let above = ''
  for (const { line, cells } of rows) {
    const [own, type] = [owner(cells), normalise(kind?.(cells) ?? '')]
    // Some reports have the name in a row of its own above the documents, and do not repeat it.
    if (!balance(cells) && !type) above = own || above
    else if (isTotal(cells[0]) || isTotal(group(cells))) above = ''
    else if (own || above) {
      found.push({
        line,
        name: own || above,
        number: number?.(cells) ?? '',
        type,
        balance: balance(cells),
        date: date?.(cells) ?? null,
        dueDate: dueDate?.(cells) ?? '',
      })
    }
  }
  return found
}

/** The text in the columns without a heading, where grouped reports have names and totals. */
const besideHeadings =
  (headings: string[]): Column =>
  (cells) =>
    cells.find((cell, place) => !headings[place] && cell.trim())?.trim() ?? ''

/** The types of documents that can be unpaid. The report also lists payments and credits. */
const UNPAID = /invoice|bill|(statement|stmt) charge/

/** What is left of the credit in a row; null if it is no credit, or its date cannot be read. */
function readCredit({ name, number, line, ...row }: ReportRow, order: DateOrder): OpenItem | null {
  const amount = parseAmount(row.balance, { rounds: true }) ?? 0
  const date = row.date === null ? '' : toIsoDate(row.date, order)
  return amount < 0 && date !== null ? { name, number, date, dueDate: '', amount: -amount, line } : null
}

/** The unpaid document in a row. A phrase if it cannot be read, and null if the row is something else. */
function readItem(row: ReportRow, order: DateOrder, document: string, leftOut: LeftOut): OpenItem | string | null {
  const { line, name, number } = row
  if (row.type && !UNPAID.test(row.type)) {
    leftOut.otherTypes += 1
    return null
  }
  const amount = parseAmount(row.balance, { rounds: true })
  if (amount === null) {
    leftOut.unreadable += 1
    return `could not read the open balance for ${name}`
  }
  if (amount < 0) {
    leftOut.credits += 1
    leftOut.creditTotal += amount
    return `${name} has a negative open balance, which is a credit rather than an unpaid ${document}`
  }
  if (amount === 0) return null
  const date = row.date === null ? '' : toIsoDate(row.date, order)
  if (date === null) {
    leftOut.undated += 1
    return `could not read the date "${row.date}" for ${name}`
  }
  return { name, number, date, dueDate: toIsoDate(row.dueDate, order) ?? '', amount, line }
}
