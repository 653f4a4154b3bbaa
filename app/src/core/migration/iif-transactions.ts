/** Reads the transactions of an IIF file, as tills, time clocks and web shops write them for QuickBooks. */
import { parseAmount } from '../table-files/amounts'
import { detectDateOrder, toIsoDate } from '../table-files/dates'
import { type IifRecord, iifRecords } from './iif-records'
import type { RowProblem } from './problems'

/** One side of a transaction. */
export interface IifSplit {
  /** As the file writes it. */
  account: string
  /** Cents; a credit is below 0. */
  amount: number
  name: string
  memo: string
  item: string
}

export interface IifTransaction {
  line: number
  /** In capitals: "INVOICE". */
  type: string
  rawDate: string
  /** Null when it cannot be read. */
  date: string | null
  docNum: string
  name: string
  memo: string
  rawDueDate: string
  /** Null when there is none, or it cannot be read. */
  dueDate: string | null
  splits: IifSplit[]
  /** Whether one of its rows had an amount that is no number. */
  isBroken: boolean
}

export interface IifRead {
  transactions: IifTransaction[]
  problems: RowProblem[]
}

/** Reads every transaction that is whole. What cannot be read is told, and the rest is read all the same. */
export function readIifTransactions(text: string): IifRead {
  const transactions: IifTransaction[] = []
  const problems: RowProblem[] = []
  let open: IifTransaction | null = null
  const kinds = new Set<string>()
  for (const record of iifRecords(text)) {
    const { kind, line, isDeclared } = record
    kinds.add(kind)
    if (kind === 'TRNS') {
      if (open) problems.push(withoutEnd('the transaction starting here', open))
      open = isDeclared ? transactionOf(record) : null
    }
    if (kind === 'TRNS' || kind === 'SPL') {
      const what = addSplit(open, record)
      if (what) problems.push({ line, what })
    }
    if (kind === 'ENDTRNS') {
      if (open) transactions.push(open)
      open = null
    }
  }
  if (open) problems.push(withoutEnd('the last transaction', open))
  if (!transactions.length && !problems.length) problems.push({ line: 1, what: whyNone(kinds) })
  readDates(transactions)
  return { transactions, problems }
}

const LISTS = ['ACCNT', 'CUST', 'VEND', 'INVITEM', 'EMP', 'OTHERNAME', 'CLASS']

/** Why a file has no transactions: a plan of nothing would tell nobody what to do. */
const whyNone = (kinds: Set<string>): string =>
  LISTS.some((kind) => kinds.has(kind))
    ? 'this file holds lists, and no transactions. Lists come over with a whole company, “From QuickBooks”'
    : 'no row begins with TRNS, as every transaction of an IIF file does. Export the file once more, as IIF'

const withoutEnd = (which: string, { line }: IifTransaction): RowProblem => ({
  line,
  what: `${which} has no ENDTRNS, so it was left out`,
})

const transactionOf = ({ line, cell }: IifRecord): IifTransaction => ({
  line,
  type: cell('TRNSTYPE').toUpperCase() || 'GENERAL JOURNAL',
  rawDate: cell('DATE'),
  date: null,
  docNum: cell('DOCNUM'),
  name: cell('NAME'),
  memo: cell('MEMO'),
  rawDueDate: cell('DUEDATE'),
  dueDate: null,
  splits: [],
  isBroken: false,
})

/** The first row of a transaction is one of its sides too. Gives a phrase on a row that cannot be taken. */
function addSplit(transaction: IifTransaction | null, { kind, isDeclared, cell }: IifRecord): string | null {
  if (kind === 'SPL' && !transaction) return 'a SPL row outside a transaction'
  if (!transaction || !isDeclared) return `a ${kind} row before any !${kind} heading row`
  const amount = parseAmount(cell('AMOUNT'))
  if (amount === null) {
    transaction.isBroken = true
    return `the amount "${cell('AMOUNT')}" is not a number`
  }
  const { splits } = transaction
  splits.push({ account: cell('ACCNT'), amount, name: cell('NAME'), memo: cell('MEMO'), item: cell('INVITEM') })
  return null
}

/** One date that can be read in a single way settles all that could be read in two. */
function readDates(transactions: IifTransaction[]): void {
  const order = detectDateOrder(transactions.map(({ rawDate }) => rawDate)).order ?? 'mdy'
  for (const transaction of transactions) {
    transaction.date = toIsoDate(transaction.rawDate, order)
    transaction.dueDate = toIsoDate(transaction.rawDueDate, order)
  }
}
