/**
 * What the books say at a date, twice: as the reports have it, and as one plain pass over the lines of the journal adds it
 * up. The two have the same shape.
 */
import { type Books, rows } from '../../src/core/ledger/books'
import { sumOf } from '../../src/core/ledger/money'
import { disagreements } from '../random-days'
import { type Ask, type Bakery, MONTH_ENDS } from './bakery'

/** By the reports. */
export async function reported(ask: Ask, from: string, to: string) {
  const period = { from, to }
  const [trial, income, cashIncome] = [
    await ask('reports:trialBalance', { to }),
    await ask('reports:income', period),
    await ask('reports:incomeCash', period),
  ]
  const [sheet, cash, classes] = [
    await ask('reports:balance', { asOf: to }),
    await ask('reports:cashFlow', period),
    await ask('reports:byClass', period),
  ]
  const { totals } = await ask('budgets:vsActual', { budgetId: 1, ...period })
  return {
    balances: Object.fromEntries(trial.rows.map(({ code, debit, credit }) => [code, debit - credit])),
    earned: Object.fromEntries(income.revenue.map(({ code, amount }) => [code, amount])),
    spent: Object.fromEntries(income.expenses.map(({ code, amount }) => [code, amount])),
    profit: income.netIncome,
    profitBesideBudget: totals.netActual,
    profitInCash: cashIncome.netIncome,
    assets: sheet.totalAssets,
    owedAndOwned: sheet.totalLiabilities + sheet.totalEquity,
    cash: [cash.cash.opening, cash.netChange, cash.cash.closing],
    byClass: [...classes.columns, classes.unclassified].map(({ netIncome }) => netIncome),
  }
}

interface Line {
  code: string
  type: string
  day: string
  classId: number | null
  /** Whether it only carries a year's profit over. */
  closes: 0 | 1
  moved: number
}

/** By hand. */
export function summed(db: Books, from: string, to: string): Awaited<ReturnType<typeof reported>> {
  const lines = rows<Line>(
    db,
    `SELECT a.code, a.type, e.entry_date AS day, l.class_id AS classId, e.source = 'year_end' AS closes,
       l.debit_cents - l.credit_cents AS moved
     FROM journal_lines l JOIN journal_entries e ON e.id = l.entry_id JOIN accounts a ON a.id = l.account_id
     WHERE e.entry_date <= ? ORDER BY a.code`,
    to,
  )
  const sum = (wanted: (line: Line) => boolean) => sumOf(lines.filter(wanted), ({ moved }) => moved)
  const inPeriod = lines.filter(({ day, closes }) => day >= from && !closes)
  const byCode = (some: Line[], sign: 1 | -1 = 1) => {
    const sums: Record<string, number> = {}
    for (const { code, moved } of some) sums[code] = (sums[code] ?? 0) + sign * moved
    return Object.fromEntries(Object.entries(sums).filter(([, cents]) => cents !== 0))
  }
  const isIncome = ({ type }: Line) => type === 'revenue' || type === 'expense'
  const profitOf = (some: Line[]) => 0 - sumOf(some.filter(isIncome), ({ moved }) => moved)
  const rise = (code: string) => sumOf(inPeriod, (line) => (line.code === code ? line.moved : 0))
  const isCash = ({ code }: Line) => code.startsWith('10')
  const opening = sum((line) => isCash(line) && line.day < from)
  const closing = sum(isCash)
  const classIds = rows<{ id: number | null }>(db, 'SELECT id FROM classes ORDER BY code').map(({ id }) => id)
  return {
    balances: byCode(lines),
    earned: byCode(
      inPeriod.filter(({ type }) => type === 'revenue'),
      -1,
    ),
    spent: byCode(inPeriod.filter(({ type }) => type === 'expense')),
    profit: profitOf(inPeriod),
    profitBesideBudget: profitOf(inPeriod),
    profitInCash: profitOf(inPeriod) - rise('1200') - rise('2000'),
    assets: sum(({ type }) => type === 'asset'),
    owedAndOwned: 0 - sum(({ type }) => type !== 'asset'),
    cash: [opening, closing - opening, closing],
    byClass: [...classIds, null].map((id) => profitOf(inPeriod.filter(({ classId }) => classId === id))),
  }
}

/** What ties back elsewhere: these hold only where money moves in the few ways of the random days. */
const TIED_ELSEWHERE = ['what the bank said', 'what a class spent', 'card settlements in transit']

/** Every sub-ledger that does not tie to its account, and every check of the program that finds something. */
export async function faultsAt({ ask, books, town }: Pick<Bakery, 'ask' | 'books' | 'town'>, asOf: string) {
  const cards = await ask('card:check', { asOf, balanceAtProcessor: town.held })
  const { findings } = await ask('stock:roomCheck', { asOf })
  const checks = {
    'stock:check': await ask('stock:check', { asOf }),
    'deposits:check': await ask('deposits:check', { asOf }),
    'assets:register': await ask('assets:register', { asOf }),
    'company:verify': { agrees: (await ask('company:verify')).ok },
    'card:check': cards,
  }
  return [
    ...disagreements(books(), asOf, TIED_ELSEWHERE),
    ...Object.entries(checks).flatMap(([name, check]) => (check.agrees ? [] : [`${name}: ${JSON.stringify(check)}`])),
    ...findings.map(({ says }) => says),
  ]
}

/** The whole answers of the reports, as two computers with the same books give them. */
export async function everyReport(ask: Ask) {
  const [from, asOf] = ['2025-01-01', '2025-12-31']
  const period = { from, to: asOf }
  return {
    months: await Promise.all(MONTH_ENDS.map((monthEnd) => reported(ask, from, monthEnd))),
    receivables: await ask('reports:aging', { asOf }),
    payables: await ask('reports:apAging', { asOf }),
    statements: await ask('statements:run', { asOf }),
    salesTax: [await ask('tax:report', period), await ask('tax:reportCash', period)],
    stock: [await ask('stock:list', { asOf }), await ask('loc:stock', {})],
    assets: await ask('assets:register', { asOf }),
    jobs: await ask('jobs:list', {}),
    wages: [await ask('payroll:byJob', period), await ask('payroll:contractorTotals', { year: 2025 })],
    banking: [await ask('import:queue'), await ask('recon:list'), await ask('card:checks', { asOf })],
    year: await ask('close:yearStatus', { year: 2025 }),
  }
}
