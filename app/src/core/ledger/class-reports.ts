/** Reports with a column for each class, proved on every run against the plain statement of the same period. */
import { compareText } from '../collation'
import { type Books, row, rows, value } from './books'
import { type Class, type ClassRow, classFamily, getClass, withDepth } from './classes'
import { percentOf } from './money'
import { bothEnds, endsOf, isGiven, type Period } from './ranges'
import { balanceSheetOf, type IncomeFigures, incomeOf, type StatementRow } from './reports'
import { type AccountTotal, accountTotalsBeforeClosing, CLOSING_ENTRIES, withAccounts } from './totals'

export interface ClassIncomeStatementReport extends IncomeFigures {
  class: Class
  from: string
  to: string
  rollUp: boolean
}

export interface ClassIncomeOptions extends Period {
  classId: number
  /** Counts what lies under the class too; so unless told otherwise. */
  rollUp?: boolean | null
}

/** What one class earned and spent. */
export function classIncomeStatement(
  db: Books,
  { classId, rollUp, ...asked }: ClassIncomeOptions,
): ClassIncomeStatementReport {
  const period = bothEnds(asked, 'An income statement needs a period: from and to')
  const found = getClass(db, classId)
  if (!found) throw new Error(`No class ${classId}`)
  const withFamily = rollUp ?? true
  const totals = classTotals(db, period, 'before closing')
  const figures = incomeOf(totals.of(withFamily ? classFamily(db, found.id) : [found.id]))
  return { class: found, ...period, rollUp: withFamily, ...figures }
}

interface ColumnHead {
  /** Null for what carries no class. */
  classId: number | null
  code: string
  name: string
}

const UNCLASSIFIED: ColumnHead = { classId: null, code: '—', name: 'Unclassified' }

export interface ClassProfitColumn extends ColumnHead, IncomeFigures {
  depth: number
}

export interface ClassProfitRow extends Omit<StatementRow, 'amount'> {
  side: 'revenue' | 'expenses'
  /** The account's amount in each column, by class id, or "none" for Unclassified. */
  cells: Record<string, number>
}

type Profit = Pick<IncomeFigures, 'totalRevenue' | 'totalExpenses' | 'netIncome'>

export interface ClassProfitReport {
  from: string
  to: string
  rollUp: boolean
  columns: ClassProfitColumn[]
  unclassified: ClassProfitColumn
  rows: ClassProfitRow[]
  totals: Profit
  /** The plain income statement of the period. */
  plain: IncomeFigures
  gap: { revenue: number; expenses: number; netIncome: number }
  tiesBack: boolean
  /** How much of the money carries a class, in whole per cent; null when none moved. */
  coveragePct: number | null
}

export interface ClassProfitOptions extends Period {
  includeArchived?: boolean | null
  /** Adds each class to the one at its top, in place of a column of its own. */
  rollUp?: boolean | null
}

/** The profit and loss with a column for each class. */
export function profitByClass(db: Books, { includeArchived, rollUp, ...asked }: ClassProfitOptions): ClassProfitReport {
  const period = bothEnds(asked, 'A class report needs a period: from and to')
  const totals = classTotals(db, period, 'before closing')
  const columns = classColumns(db, totals, { includeArchived, rollUp }).map(({ depth, ids, ...head }) => ({
    ...head,
    depth,
    ...incomeOf(totals.of(ids)),
  }))
  const unclassified = { ...UNCLASSIFIED, depth: 0, ...incomeOf(totals.of([null])) }
  const every = [...columns, unclassified]

  const totalRevenue = sumOf(every, 'totalRevenue')
  const totalExpenses = sumOf(every, 'totalExpenses')
  const netIncome = totalRevenue - totalExpenses
  const plain = incomeOf(accountTotalsBeforeClosing(db, period))
  const gap = {
    revenue: totalRevenue - plain.totalRevenue,
    expenses: totalExpenses - plain.totalExpenses,
    netIncome: netIncome - plain.netIncome,
  }
  return {
    ...period,
    rollUp: rollUp ?? false,
    columns,
    unclassified,
    rows: profitRows(every),
    totals: { totalRevenue, totalExpenses, netIncome },
    plain,
    gap,
    tiesBack: gap.revenue === 0 && gap.expenses === 0 && gap.netIncome === 0,
    coveragePct: percentOf(
      sumOf(columns, 'totalRevenue') + sumOf(columns, 'totalExpenses'),
      totalRevenue + totalExpenses,
    ),
  }
}

function profitRows(columns: ClassProfitColumn[]): ClassProfitRow[] {
  const found = new Map<string, ClassProfitRow>()
  for (const column of columns) {
    for (const side of ['revenue', 'expenses'] as const) {
      for (const { code, name, amount } of column[side]) {
        const row = found.get(code) ?? { code, name, side, cells: {} }
        row.cells[column.classId ?? 'none'] = amount
        found.set(code, row)
      }
    }
  }
  return [...found.values()].sort((one, other) => compareText(one.code, other.code))
}

interface ClassBalanceFigures {
  assets: StatementRow[]
  liabilities: StatementRow[]
  equity: StatementRow[]
  earnings: number
  totalAssets: number
  totalLiabilities: number
  totalEquity: number
  outOfBalance: number
}

export type ClassBalanceColumn = ColumnHead & ClassBalanceFigures

export interface ClassBalanceSheetReport {
  asOf: string
  columns: ClassBalanceColumn[]
  unclassified: ClassBalanceColumn
  whole: Pick<ClassBalanceFigures, 'totalAssets' | 'totalLiabilities' | 'totalEquity' | 'outOfBalance'>
  balanced: boolean
  note: string
}

export interface ClassBalanceOptions {
  asOf?: string | null
  includeArchived?: boolean | null
}

/** The balance sheet with a column for each class. Only the whole has to balance. */
export function balanceSheetByClass(
  db: Books,
  { asOf, includeArchived }: ClassBalanceOptions,
): ClassBalanceSheetReport {
  if (!isGiven(asOf)) throw new Error('A balance sheet needs an as-of date')
  const totals = classTotals(db, { to: asOf }, 'as posted')
  const columns = classColumns(db, totals, { includeArchived }).map(({ classId, code, name, ids }) => ({
    classId,
    code,
    name,
    ...balanceOf(totals.of(ids)),
  }))
  const unclassified = { ...UNCLASSIFIED, ...balanceOf(totals.of([null])) }
  const every = [...columns, unclassified]
  const whole = {
    totalAssets: sumOf(every, 'totalAssets'),
    totalLiabilities: sumOf(every, 'totalLiabilities'),
    totalEquity: sumOf(every, 'totalEquity'),
    outOfBalance: sumOf(every, 'outOfBalance'),
  }
  return {
    asOf,
    columns,
    unclassified,
    whole,
    balanced: whole.outOfBalance === 0,
    note: 'A class is a dimension on the income statement. One bank account is shared by every class, and a transfer between classes has no accounting existence, so a column here rarely balances on its own. The gap is shown rather than plugged.',
  }
}

function balanceOf(totals: AccountTotal[]): ClassBalanceFigures {
  const { equityAccounts: equity, netIncome: earnings, ...figures } = balanceSheetOf(totals)
  const outOfBalance = figures.totalAssets - (figures.totalLiabilities + figures.totalEquity)
  return { ...figures, equity, earnings, outOfBalance }
}

/** What moved on every account, kept apart by class. */
interface ClassTotals {
  /** The account totals of some classes together; null among the ids stands for what carries no class. */
  of(classIds: (number | null)[]): AccountTotal[]
  has(classIds: number[]): boolean
}

function classTotals(db: Books, period: Period, closing: 'before closing' | 'as posted'): ClassTotals {
  const sums = rows<{ class_id: number | null; account_id: number; balance: number }>(
    db,
    `${CLOSING_ENTRIES}
     SELECT l.class_id, l.account_id, SUM(l.debit_cents - l.credit_cents) AS balance
     FROM journal_entries e CROSS JOIN journal_lines l ON l.entry_id = e.id
     WHERE e.entry_date BETWEEN ? AND ? AND (? OR e.id NOT IN closing)
     GROUP BY l.class_id, l.account_id`,
    ...endsOf(period),
    closing === 'as posted' ? 1 : 0,
  )
  return {
    of(classIds) {
      const balances = new Map<number, number>()
      for (const { class_id, account_id, balance } of sums) {
        if (classIds.includes(class_id)) balances.set(account_id, (balances.get(account_id) ?? 0) + balance)
      }
      return withAccounts(db, balances)
    },
    has: (classIds) => sums.some(({ class_id }) => class_id !== null && classIds.includes(class_id)),
  }
}

/**
 * The classes that have a column, with the ids that add up in it. An archived class has one where lines carry it:
 * without them the report could not tie back.
 */
function classColumns(
  db: Books,
  totals: ClassTotals,
  { includeArchived, rollUp }: Omit<ClassProfitOptions, keyof Period>,
) {
  const found = rows<ClassRow>(db, 'SELECT * FROM classes ORDER BY code')
    .filter(({ parent_id }) => !rollUp || parent_id === null)
    .map((each) => ({ ...each, ids: rollUp ? classFamily(db, each.id) : [each.id] }))
    .filter(({ archived_at, ids }) => includeArchived || !archived_at || totals.has(ids))
  return withDepth(found).map(({ id, code, name, depth, ids }) => ({ classId: id, code, name, depth, ids }))
}

export interface ClassCoverageReport {
  from: string
  to: string
  taggedCents: number
  totalCents: number
  /** Whole per cent; null when no money moved. */
  pct: number | null
  /** Lines of any date whose class does not exist. */
  orphanLines: number
  biggestUnclassified: UnclassifiedEntry[]
}

interface UnclassifiedEntry {
  entry_id: number
  entry_date: string
  memo: string
  size: number
}

/** How much of the money earned and spent carries a class, and the largest entries that don't. */
export function classCoverage(db: Books, asked: Period): ClassCoverageReport {
  const period = bothEnds(asked, 'Coverage needs a period: from and to')
  const { taggedCents, totalCents } = row<{ taggedCents: number; totalCents: number }>(
    db,
    `${INCOME_LINES}
     SELECT IFNULL(SUM(size) FILTER (WHERE class_id IS NOT NULL), 0) AS taggedCents, IFNULL(SUM(size), 0) AS totalCents
     FROM lines`,
    ...endsOf(period),
  ) ?? { taggedCents: 0, totalCents: 0 }
  const biggestUnclassified = rows<UnclassifiedEntry>(
    db,
    `${INCOME_LINES}
     SELECT entry_id, entry_date, memo, SUM(size) AS size FROM lines WHERE class_id IS NULL
     GROUP BY entry_id ORDER BY size DESC, entry_id LIMIT 20`,
    ...endsOf(period),
  )
  const orphanLines = value<number>(
    db,
    'SELECT COUNT(*) FROM journal_lines WHERE class_id IS NOT NULL AND class_id NOT IN (SELECT id FROM classes)',
  )
  return {
    ...period,
    taggedCents,
    totalCents,
    pct: percentOf(taggedCents, totalCents),
    orphanLines: orphanLines ?? 0,
    biggestUnclassified,
  }
}

/** The lines of a period on revenue and expense accounts, as `lines`. */
const INCOME_LINES = `${CLOSING_ENTRIES},
  lines AS (
    SELECT e.id AS entry_id, e.entry_date, e.memo, l.class_id, l.debit_cents + l.credit_cents AS size
    FROM journal_entries e
    CROSS JOIN journal_lines l ON l.entry_id = e.id
    CROSS JOIN accounts a ON a.id = l.account_id
    WHERE e.entry_date BETWEEN ? AND ? AND a.type IN ('revenue', 'expense') AND e.id NOT IN closing
  )`

const sumOf = <Key extends string>(columns: Record<Key, number>[], key: Key): number =>
  columns.reduce((sum, column) => sum + column[key], 0)
