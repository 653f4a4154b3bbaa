/**
 * Reads the journal report of a payroll provider. It has a line for each part of a pay run: a date, the provider's own
 * name for the part, and a debit or a credit.
 */
import { parseAmount } from '../../table-files/amounts'
import { detectDateOrder, toIsoDate } from '../../table-files/dates'
import { normalise, readTable, type Table } from '../../table-files/headings'

export interface PayrollRow {
  /** The row's line in the file. */
  line: number
  date: string
  /** The provider's own name for this part of the pay run. */
  label: string
  /** The number of the account, where the report has one. */
  code: string
  /** Cents; a credit is below 0. */
  amount: number
}

export interface PayrollFileRead {
  rows: PayrollRow[]
  /** What could not be read. The rest is read all the same. */
  problems: PayrollProblem[]
}

export interface PayrollProblem {
  line: number
  what: string
}

const dateHeadings = ['check', 'pay', 'payroll', 'payment', 'posting', 'journal', 'period end', 'period ending', 'gl']

/** The headings by which each column is recognised. */
// biome-ignore format: what belongs together stands in one row
const COLUMNS = {
  date: ['date', 'date paid', ...dateHeadings.flatMap((word) => [`${word} date`, `${word}date`])],
  label: [
    'account', 'account name', 'gl account', 'gl account name',
    'description', 'category', 'line item', 'item', 'type', 'name',
  ],
  code: [
    'account number', 'account no', 'account code', 'gl code', 'gl number', 'gl account number',
    'acct', 'acct no', 'acct number',
  ],
  debit: ['debit', 'debits', 'dr', 'debit amount'],
  credit: ['credit', 'credits', 'cr', 'credit amount'],
  amount: ['amount', 'net amount', 'total'],
}

/** For each column, a function that reads its text from a row; undefined where the file has no such column. */
type Columns = Record<keyof typeof COLUMNS, ((cells: string[]) => string) | undefined>

export function readPayrollFile(text: string): PayrollFileRead {
  const table = readTable(text)
  const columns = findColumns(table?.columns ?? [])
  const missing = [
    !columns.date && 'a date',
    !columns.label && 'an account or description',
    !columns.debit && !columns.amount && 'debit and credit amounts',
  ].filter(Boolean)
  if (missing.length || !table) {
    const what = `this does not look like a payroll journal: no column for ${missing.join(', ')}. Export the provider's journal or general ledger report instead of the payroll register.`
    return { rows: [], problems: [{ line: table?.headerLine ?? 1, what }] }
  }
  return readRows(table, columns)
}

function findColumns(headings: string[]): Columns {
  const names = headings.map(normalise)
  const find = (column: keyof Columns) => {
    const at = names.findIndex((name) => COLUMNS[column].includes(name))
    return at < 0 ? undefined : (cells: string[]) => (cells[at] ?? '').trim()
  }
  const [label, code] = [find('label'), find('code')]
  return {
    date: find('date'),
    // Where no other column names the account, its number serves as the label.
    label: label ?? code,
    code: label && code,
    debit: find('debit'),
    credit: find('credit'),
    amount: find('amount'),
  }
}

const TOTALS = /^(grand )?totals?\b/i

function readRows({ rows }: Table, columns: Columns): PayrollFileRead {
  const { order } = detectDateOrder(rows.map(({ cells }) => columns.date?.(cells) ?? '').filter(Boolean))
  const read: PayrollRow[] = []
  const problems: PayrollProblem[] = []
  let date: string | null = null
  for (const { line, cells } of rows) {
    const label = columns.label?.(cells) ?? ''
    // A line with a total would count the pay run twice.
    if (TOTALS.test(label)) continue
    const dated = columns.date?.(cells) ?? ''
    // Many reports give the date only on the first line of each pay run.
    if (dated) date = toIsoDate(dated, order ?? 'mdy')
    const amount = amountOf(cells, columns)
    const refuse = (what: string) => problems.push({ line, what })

    if (!label && amount) refuse('a line with an amount and no account')
    if (!label || amount === 0) continue
    if (amount === null) refuse(`the amount on "${label}" is not a number`)
    else if (!date) refuse(`the date "${dated}" cannot be read`)
    else read.push({ line, date, label, code: columns.code?.(cells) ?? '', amount })
  }
  return { rows: read, problems }
}

/**
 * The amount of a row in cents, credits below 0; null if it is not a number. With separate debit and credit columns, an
 * empty cell counts as 0.
 */
function amountOf(cells: string[], { debit, credit, amount }: Columns): number | null {
  if (!debit) return parseAmount(amount?.(cells) ?? '')
  const [debited, credited] = [debit(cells), credit?.(cells) ?? ''].map((text) => (text ? parseAmount(text) : 0))
  return debited === null || credited === null ? null : (debited ?? 0) - (credited ?? 0)
}
