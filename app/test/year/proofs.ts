/**
 * Compares the books in several ways: the reports with plain sums from the journal, the sub-ledgers with their
 * accounts, and one computer with another.
 */
import { type Books, rows, value } from '../../src/core/ledger/books'
import { sumOf } from '../../src/core/ledger/money'
import { disagreements } from '../random-days'
import { type Ask, type Bakery, FIRST_DAY, MONTH_ENDS, YEAR } from './bakery'

/** The figures of a period from the reports. */
export async function reported(ask: Ask, from: string, to: string) {
  const period = { from, to }
  const trial = await ask('reports:trialBalance', { to })
  const sheet = await ask('reports:balance', { asOf: to })
  const income = await ask('reports:income', period)
  const { cash, netChange } = await ask('reports:cashFlow', period)
  const classes = await ask('reports:byClass', period)
  return {
    balances: Object.fromEntries(trial.rows.map(({ code, debit, credit }) => [code, debit - credit])),
    assets: sheet.totalAssets,
    owedAndOwned: sheet.totalLiabilities + sheet.totalEquity,
    earned: Object.fromEntries(income.revenue.map(({ code, amount }) => [code, amount])),
    spent: Object.fromEntries(income.expenses.map(({ code, amount }) => [code, amount])),
    profit: income.netIncome,
    profitBesideBudget: (await ask('budgets:vsActual', { budgetId: 1, ...period })).totals.netActual,
    profitByClass: [...classes.columns, classes.unclassified].map(({ netIncome }) => netIncome),
    cash: [cash.opening, netChange, cash.closing],
  }
}

interface Line {
  code: string
  type: string
  day: string
  classId: number | null
  /** Whether the line belongs to an entry that closes a year. */
  closes: 0 | 1
  moved: number
}

/** The same figures, worked out from the journal's lines. */
export function summed(db: Books, from: string, to: string): Awaited<ReturnType<typeof reported>> {
  const all = rows<Line>(
    db,
    `SELECT a.code, a.type, e.entry_date AS day, l.class_id AS classId, e.source = 'year_end' AS closes,
       l.debit_cents - l.credit_cents AS moved
     FROM journal_lines l JOIN journal_entries e ON e.id = l.entry_id JOIN accounts a ON a.id = l.account_id
     WHERE e.entry_date <= ?`,
    to,
  )
  const ofPeriod = all.filter(({ day, closes }) => day >= from && !closes)
  const sum = (lines: Line[], isWanted: (line: Line) => boolean) =>
    sumOf(lines, (line) => (isWanted(line) ? line.moved : 0))
  const byCode = (lines: Line[], sign: 1 | -1 = 1) => {
    const sums: Record<string, number> = {}
    for (const { code, moved } of lines) sums[code] = (sums[code] ?? 0) + sign * moved
    return Object.fromEntries(Object.entries(sums).filter(([, cents]) => cents !== 0))
  }
  const profitOf = (lines: Line[]) => 0 - sum(lines, ({ type }) => type === 'revenue' || type === 'expense')
  const profit = profitOf(ofPeriod)
  const isCash = ({ code }: Line) => code.startsWith('10')
  const [opening, closing] = [sum(all, (line) => isCash(line) && line.day < from), sum(all, isCash)]
  const classes = rows<{ id: number | null }>(
    db,
    'SELECT id FROM (SELECT id FROM classes ORDER BY code) UNION ALL SELECT NULL',
  )
  return {
    balances: byCode(all),
    assets: sum(all, ({ type }) => type === 'asset'),
    owedAndOwned: 0 - sum(all, ({ type }) => type !== 'asset'),
    earned: byCode(
      ofPeriod.filter(({ type }) => type === 'revenue'),
      -1,
    ),
    spent: byCode(ofPeriod.filter(({ type }) => type === 'expense')),
    profit,
    profitBesideBudget: profit,
    profitByClass: classes.map(({ id }) => profitOf(ofPeriod.filter(({ classId }) => classId === id))),
    cash: [opening, closing - opening, closing],
  }
}

/**
 * The profit on the cash basis, worked out from each payment: the part of the paid document that is income or expense.
 * Entries without a document count unless they are receivables or payables. Each document may differ by a cent, since
 * nothing is rounded here.
 */
export function profitByMoney(db: Books, from: string, to: string): number {
  const parts = rows<{ cents: number; share: number }>(
    db,
    `WITH split (entry_id, share) AS (
       SELECT entry_id, SUM(IIF(a.type IN ('revenue', 'expense'), l.credit_cents - l.debit_cents, 0)) * 1.0
         / SUM(IIF(a.code IN ('1200', '2000'), l.debit_cents - l.credit_cents, 0))
       FROM journal_lines l JOIN accounts a ON a.id = l.account_id
       WHERE entry_id IN (SELECT entry_id FROM invoices UNION ALL SELECT entry_id FROM credit_memos UNION ALL
                          SELECT entry_id FROM bills UNION ALL SELECT entry_id FROM vendor_credits)
       GROUP BY entry_id
     )
     SELECT p.amount_cents AS cents, share FROM payments p JOIN invoices d ON d.id = invoice_id JOIN split ON split.entry_id = d.entry_id
     WHERE paid_date BETWEEN @from AND @to
     UNION ALL
     SELECT -p.amount_cents, share FROM bill_payments p JOIN bills d ON d.id = bill_id JOIN split ON split.entry_id = d.entry_id
     WHERE paid_date BETWEEN @from AND @to
     UNION ALL
     SELECT p.amount_cents, share FROM bill_payments p JOIN bills d ON d.id = bill_id JOIN split ON split.entry_id = d.entry_id
       JOIN journal_entries r ON r.reverses_id = p.entry_id WHERE r.entry_date BETWEEN @from AND @to
     UNION ALL
     SELECT -p.amount_cents, share FROM credit_refunds p JOIN credit_memos d ON d.id = credit_id
       JOIN split ON split.entry_id = d.entry_id WHERE refund_date BETWEEN @from AND @to
     UNION ALL
     SELECT p.amount_cents, share FROM vendor_credit_refunds p JOIN vendor_credits d ON d.id = credit_id
       JOIN split ON split.entry_id = d.entry_id WHERE refund_date BETWEEN @from AND @to
     UNION ALL
     -- Credit that is used for an invoice cancels parts of both documents.
     SELECT a.amount_cents, i.share - n.share FROM credit_applications a
       JOIN invoices d ON d.id = invoice_id JOIN split i ON i.entry_id = d.entry_id
       JOIN credit_memos m ON m.id = credit_id AND m.kind = 'credit' JOIN split n ON n.entry_id = m.entry_id
     WHERE applied_date BETWEEN @from AND @to
     UNION ALL
     SELECT -a.amount_cents, b.share - n.share FROM vendor_credit_applications a
       JOIN bills d ON d.id = bill_id JOIN split b ON b.entry_id = d.entry_id
       JOIN vendor_credits m ON m.id = credit_id JOIN split n ON n.entry_id = m.entry_id
     WHERE applied_date BETWEEN @from AND @to`,
    { from, to },
  )
  const documented = sumOf(parts, ({ cents, share }) => cents * share)
  const others = value<number>(
    db,
    `SELECT SUM(IIF(a.type IN ('revenue', 'expense'), l.credit_cents - l.debit_cents, 0)
         - IIF(a.code IN ('1200', '2000'), l.debit_cents - l.credit_cents, 0))
     FROM journal_entries e JOIN journal_lines l ON l.entry_id = e.id JOIN accounts a ON a.id = l.account_id
     WHERE e.entry_date BETWEEN @from AND @to AND e.source <> 'year_end'
       AND NOT EXISTS (SELECT 1 FROM journal_entries o WHERE o.id IN (e.id, e.reverses_id) AND o.source IN
         ('invoice', 'payment', 'credit_memo', 'writeoff', 'credit_refund', 'bill', 'bill_payment', 'vendor_credit',
          'vendor_credit_refund', 'year_end'))`,
    { from, to },
  )
  return documented + (others ?? 0)
}

/** These comparisons hold only for the tests with random events. */
const TIED_ELSEWHERE = ['what the bank said', 'what a class spent', 'card settlements in transit']

/** The sub-ledgers that do not agree with their accounts, and the program's own checks that find a difference. */
export async function faultsAt({ ask, books }: Bakery, asOf: string): Promise<string[]> {
  const checks = {
    stock: await ask('stock:check', { asOf }),
    stockroom: await ask('stock:roomCheck', { asOf }),
    deposits: await ask('deposits:check', { asOf }),
    assets: await ask('assets:register', { asOf }),
    // The processor pays out on the last day of each month.
    cards: await ask('card:check', { asOf, balanceAtProcessor: 0 }),
    documents: { agrees: (await ask('company:verify')).ok },
  }
  return [
    ...disagreements(books(), asOf, TIED_ELSEWHERE),
    ...Object.entries(checks).flatMap(([name, check]) => (check.agrees ? [] : `${name}: ${JSON.stringify(check)}`)),
  ]
}

/** The complete answers of all reports. Another computer with the same books must give the same. */
export async function everyReport(ask: Ask) {
  const to = `${YEAR}-12-31`
  const [period, asOf] = [{ from: FIRST_DAY, to }, { asOf: to }]
  return {
    months: await Promise.all(MONTH_ENDS.map((monthEnd) => reported(ask, FIRST_DAY, monthEnd))),
    receivables: [await ask('reports:aging', asOf), await ask('statements:run', asOf)],
    payables: await ask('reports:apAging', asOf),
    salesTax: [await ask('tax:report', period), await ask('tax:reportCash', period)],
    stock: [await ask('stock:list', asOf), await ask('loc:stock', {})],
    assets: await ask('assets:register', asOf),
    jobs: await ask('jobs:list', {}),
    wages: [await ask('payroll:byJob', period), await ask('payroll:contractorTotals', { year: YEAR })],
    banking: [await ask('import:queue'), await ask('recon:list'), await ask('card:checks', asOf)],
    year: await ask('close:yearStatus', { year: YEAR }),
  }
}
