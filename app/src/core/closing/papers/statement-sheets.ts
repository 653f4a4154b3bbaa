/** The financial statements as workpapers. */
import type { Books } from '../../ledger/books'
import { sumOf } from '../../ledger/money'
import { balanceSheet, incomeStatement, type ReportRow, trialBalance } from '../../ledger/reporting/reports'
import type { Cell } from '../../table-files/sheet-writing'
import { STYLE } from '../../table-files/style-sheet'
import { bold, FIRST_ROW, money, moneyIfAny, nextRow, reckoned, type Schedule, sumOver } from './workpaper-sheet'

export interface WorkpaperPeriod {
  from: string
  to: string
}

export function trialBalanceSheet(db: Books, { to }: WorkpaperPeriod): Schedule {
  const { rows, totalDebit, totalCredit, balanced } = trialBalance(db, { to })
  const total = FIRST_ROW + rows.length
  const difference = `D${total}-E${total}`
  return {
    title: 'Trial balance',
    period: `As at ${to}`,
    source: 'Summed from journal_lines. No balance is stored on an account, so this cannot disagree with the journal.',
    columns: [
      ['Account', 12],
      ['Name', 34],
      ['Type', 12],
      ['Debit', 15],
      ['Credit', 15],
    ],
    rows: [
      ...rows.map(({ code, name, type, debit, credit }) => [code, name, type, moneyIfAny(debit), moneyIfAny(credit)]),
      [
        bold('Total'),
        null,
        null,
        sumOver('D', FIRST_ROW, total - 1, totalDebit),
        sumOver('E', FIRST_ROW, total - 1, totalCredit),
      ],
      [],
      [
        bold('Difference'),
        null,
        null,
        reckoned(difference, totalDebit - totalCredit, STYLE.moneyBold),
        {
          v: balanced ? 'in balance' : 'OUT OF BALANCE',
          s: STYLE.bold,
          f: `IF(ABS(${difference})<0.005,"in balance","OUT OF BALANCE")`,
        },
      ],
    ],
  }
}

const STATEMENT_COLUMNS: Schedule['columns'] = [
  ['Account', 12],
  ['Name', 36],
  ['Amount', 16],
]

export function incomeSheet(db: Books, { from, to }: WorkpaperPeriod): Schedule {
  const { revenue, expenses, netIncome } = incomeStatement(db, { from, to })
  const rows: Cell[][] = []
  const earned = addSection(rows, 'Revenue', revenue, 'Total revenue')
  const spent = addSection(rows, 'Expenses', expenses, 'Total expenses')
  rows.push([bold('Net income'), null, reckoned(`${earned}-${spent}`, netIncome)])
  return {
    title: 'Income statement',
    period: `${from} to ${to}`,
    source: 'Accrual basis. Revenue is recognised when invoiced, not when paid.',
    columns: STATEMENT_COLUMNS,
    rows,
  }
}

export function balanceSheetSheet(db: Books, { to }: WorkpaperPeriod): Schedule {
  const { assets, liabilities, equityAccounts, netIncome, ...totals } = balanceSheet(db, { asOf: to })
  const { totalAssets, totalLiabilities, totalEquity } = totals
  const rows: Cell[][] = []
  const owned = addSection(rows, 'Assets', assets, 'Total assets')
  const owed = addSection(rows, 'Liabilities', liabilities, 'Total liabilities')
  const current = { code: '', name: 'Current earnings', amount: netIncome }
  const equity = addSection(rows, 'Equity', [...equityAccounts, current], 'Total equity')
  rows.push(
    [bold('Liabilities and equity'), null, reckoned(`${owed}+${equity}`, totalLiabilities + totalEquity)],
    [
      bold('Difference'),
      null,
      reckoned(`${owned}-(${owed}+${equity})`, totalAssets - totalLiabilities - totalEquity, STYLE.moneyBold),
    ],
  )
  return {
    title: 'Balance sheet',
    period: `As at ${to}`,
    source:
      "On open books this period's profit has not been closed into equity, so it is carried in as current earnings. Without that the statement would not balance.",
    columns: STATEMENT_COLUMNS,
    rows,
  }
}

/** Adds a heading, the accounts, their total and an empty row. Returns the reference of the total's cell. */
function addSection(rows: Cell[][], label: string, accounts: ReportRow[], total: string): string {
  rows.push([bold(label)])
  const first = nextRow(rows)
  rows.push(...accounts.map(({ code, name, amount }) => [code, name, money(amount)]))
  const last = nextRow(rows)
  rows.push(
    [
      bold(total),
      null,
      sumOver(
        'C',
        first,
        last - 1,
        sumOf(accounts, ({ amount }) => amount),
      ),
    ],
    [],
  )
  return `C${last}`
}
