/** The income statement by money received and paid. Its rows stay as earned and spent, and its totals are adjusted. */
import { addDays } from '../dates'
import { accountByCode, onSide, type Side } from '../ledger/accounts'
import type { Books } from '../ledger/books'
import { codeIfAny } from '../ledger/own-accounts'
import { bothEnds, type Period } from '../ledger/ranges'
import { type IncomeFigures, type IncomeStatementReport, incomeStatement } from '../ledger/reports'
import { balanceThrough } from '../ledger/totals'
import { asideOfPayables, asideOfReceivables, writtenOff } from './open-documents'

/** What was earned or spent, and has not been received or paid. A rise over the period is left out of its total. */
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

export function incomeStatementCash(db: Books, { arCode, apCode, ...asked }: CashIncomeOptions) {
  const period = bothEnds(asked, 'A cash basis income statement needs a period: from and to')
  const { totalRevenue, totalExpenses, netIncome, ...statement } = incomeStatement(db, period)
  const receivables = adjustment(db, period, {
    code: String(arCode ?? codeIfAny(db, 'receivables')),
    label: 'Less the increase in receivables',
    side: 'debit',
    aside: asideOfReceivables,
  })
  const payables = adjustment(db, period, {
    code: String(apCode ?? codeIfAny(db, 'payables')),
    label: 'Less the increase in payables',
    side: 'credit',
    aside: asideOfPayables,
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
  /** What the account holds on a day that is neither income nor expense, such as sales tax. */
  aside(db: Books, asOf: string): number
}

/**
 * An invoice that was written off was earned and never received, and the write-off is an expense that was never paid: its
 * amount stays in both adjustments for good.
 */
function adjustment(
  db: Books,
  { from, to }: Record<'from' | 'to', string>,
  { code, label, side, aside }: Adjusted,
): CashAdjustment {
  const account = accountByCode(db, code)
  const through = (day: string) =>
    account ? onSide(side, balanceThrough(db, account.id, day)) - aside(db, day) + writtenOff(db, day) : 0
  const [opening, closing] = [through(addDays(from, -1) ?? from), through(to)]
  return { opening, closing, change: closing - opening, missing: !account, code, label }
}
