/** The financial statements. Nothing is stored for them: each sums the journal afresh. */
import { type AccountRow, accountByCode, NORMAL_SIDE, onSide, type Side } from './accounts'
import type { Books } from './books'
import { sumOf } from './money'
import { codeIfAny } from './own-accounts'
import { bothEnds, isGiven, type Period } from './ranges'
import { type AccountTotal, accountTotals, accountTotalsBeforeClosing, balanceBefore, balanceThrough } from './totals'

/** An account's amount, positive on its normal side. */
export interface StatementRow {
  code: string
  name: string
  amount: number
}

export interface TrialBalanceRow extends Pick<AccountRow, 'code' | 'name' | 'type'> {
  debit: number
  credit: number
}

export interface TrialBalanceReport {
  rows: TrialBalanceRow[]
  totalDebit: number
  totalCredit: number
  balanced: boolean
}

/** The accounts that do not stand at nil: through a date, or what moved in a period when it starts with one. */
export const trialBalance = (db: Books, period: Period = {}): TrialBalanceReport =>
  trialBalanceOf(accountTotals(db, period))

export function trialBalanceOf(totals: AccountTotal[]): TrialBalanceReport {
  const found = totals
    .filter(({ balance }) => balance !== 0)
    .map(({ code, name, type, balance }) => ({
      code,
      name,
      type,
      debit: Math.max(balance, 0),
      credit: Math.max(-balance, 0),
    }))
  const totalDebit = sumOf(found, ({ debit }) => debit)
  const totalCredit = sumOf(found, ({ credit }) => credit)
  return { rows: found, totalDebit, totalCredit, balanced: totalDebit === totalCredit }
}

export interface IncomeFigures {
  revenue: StatementRow[]
  expenses: StatementRow[]
  totalRevenue: number
  totalExpenses: number
  netIncome: number
}

export interface IncomeStatementReport extends IncomeFigures {
  from: string
  to: string
}

/** What was earned and spent in a period, also in a year that has been closed since. */
export function incomeStatement(db: Books, asked: Period): IncomeStatementReport {
  const period = bothEnds(asked, 'An income statement needs a period: from and to')
  return { ...period, ...incomeOf(accountTotalsBeforeClosing(db, period)) }
}

export function incomeOf(totals: AccountTotal[]): IncomeFigures {
  const revenue = statementRows(totals, 'revenue')
  const expenses = statementRows(totals, 'expense')
  const totalRevenue = totalOf(revenue)
  const totalExpenses = totalOf(expenses)
  return { revenue, expenses, totalRevenue, totalExpenses, netIncome: totalRevenue - totalExpenses }
}

export interface BalanceSheetFigures {
  assets: StatementRow[]
  liabilities: StatementRow[]
  equityAccounts: StatementRow[]
  /** Earned since the first entry and not yet moved to retained earnings. */
  netIncome: number
  totalAssets: number
  totalLiabilities: number
  totalEquity: number
}

export interface BalanceSheetReport extends BalanceSheetFigures {
  asOf: string
  balanced: boolean
}

interface AsOf {
  asOf?: string | null
}

export const balanceSheet = (db: Books, asked: AsOf): BalanceSheetReport => balancesAsOf(db, asked).balanceSheet

/** The balance sheet and the trial balance of a day: one reading serves both. */
export function balancesAsOf(db: Books, { asOf }: AsOf) {
  if (!isGiven(asOf)) throw new Error('A balance sheet needs an as-of date')
  const totals = accountTotals(db, { to: asOf })
  const figures = balanceSheetOf(totals)
  const balanced = figures.totalAssets === figures.totalLiabilities + figures.totalEquity
  return { balanceSheet: { asOf, ...figures, balanced }, trialBalance: trialBalanceOf(totals) }
}

export function balanceSheetOf(totals: AccountTotal[]): BalanceSheetFigures {
  const assets = statementRows(totals, 'asset')
  const liabilities = statementRows(totals, 'liability')
  const equityAccounts = statementRows(totals, 'equity')
  const { netIncome } = incomeOf(totals)
  return {
    assets,
    liabilities,
    equityAccounts,
    netIncome,
    totalAssets: totalOf(assets),
    totalLiabilities: totalOf(liabilities),
    totalEquity: totalOf(equityAccounts) + netIncome,
  }
}

function statementRows(totals: AccountTotal[], type: AccountRow['type']): StatementRow[] {
  return totals
    .filter((account) => account.type === type && account.balance !== 0)
    .map(({ code, name, balance }) => ({ code, name, amount: onSide(NORMAL_SIDE[type], balance) }))
}

const totalOf = (found: StatementRow[]): number => sumOf(found, ({ amount }) => amount)

/** How far an account that income passes through moved in a period: a rise is income not yet received or paid. */
export interface CashAdjustment {
  opening: number
  closing: number
  change: number
  /** True when no account has the code. */
  missing: boolean
  code: string
  label: string
}

export interface CashIncomeStatementReport extends IncomeStatementReport {
  basis: 'cash'
  accrual: Pick<IncomeFigures, 'totalRevenue' | 'totalExpenses' | 'netIncome'>
  adjustments: { receivables: CashAdjustment; payables: CashAdjustment }
}

export interface CashIncomeOptions extends Period {
  arCode?: string | null
  apCode?: string | null
}

/** The income statement by money received and paid: the rows stay as earned, the totals are adjusted. */
export function incomeStatementCash(db: Books, { arCode, apCode, ...asked }: CashIncomeOptions) {
  const period = bothEnds(asked, 'A cash basis income statement needs a period: from and to')
  const { totalRevenue, totalExpenses, netIncome, ...statement } = incomeStatement(db, period)
  const receivables = riseOf(db, period, {
    code: String(arCode ?? codeIfAny(db, 'receivables')),
    label: 'Less the increase in receivables',
    side: 'debit',
  })
  const payables = riseOf(db, period, {
    code: String(apCode ?? codeIfAny(db, 'payables')),
    label: 'Less the increase in payables',
    side: 'credit',
  })
  const cashRevenue = totalRevenue - receivables.change
  const cashExpenses = totalExpenses - payables.change
  return {
    basis: 'cash',
    ...statement,
    accrual: { totalRevenue, totalExpenses, netIncome },
    adjustments: { receivables, payables },
    totalRevenue: cashRevenue,
    totalExpenses: cashExpenses,
    netIncome: cashRevenue - cashExpenses,
  } satisfies CashIncomeStatementReport
}

interface Adjusted {
  code: string
  label: string
  side: Side
}

function riseOf(
  db: Books,
  { from, to }: Record<'from' | 'to', string>,
  { code, label, side }: Adjusted,
): CashAdjustment {
  const account = accountByCode(db, code)
  const opening = account ? onSide(side, balanceBefore(db, [account.id], from)) : 0
  const closing = account ? onSide(side, balanceThrough(db, account.id, to)) : 0
  return { opening, closing, change: closing - opening, missing: !account, code, label }
}
