/**
 * The months and quarters that a sales tax return can be made for. The program does not know how often the business has
 * to file.
 */
import { lastMonthEnd, monthEnd, today } from '../../dates'
import { type Books, rows } from '../../ledger/books'

interface TaxPeriod {
  kind: 'month' | 'quarter'
  /** "2026-05" or "2026-Q2". */
  label: string
  from: string
  to: string
}

/**
 * The months that a return can be due for, newest first, and each quarter after the earliest of its months. These are all
 * that have ended since the first invoice, since a month without sales has to be filed too. The running month is one as
 * soon as an invoice was issued in it, or an earlier one voided.
 */
export function taxPeriods(db: Books, { limit }: { limit?: number | null } = {}): TaxPeriod[] {
  const most = limit ?? 24
  const running = today().slice(0, 7)
  const found = [...issuedMonths(db, running), ...voidedMonths(db)].sort()
  const months = [...new Set([...found, ...monthsBetween(found[0] ?? running, running, most)])]
    .sort()
    .reverse()
    .slice(0, most < 0 ? undefined : most)
    .flatMap((month) => monthPeriod(month) ?? [])
  return months.flatMap((month, place) => {
    const quarter = quarterOf(month)
    const next = months[place + 1]
    return next && next.from >= quarter.from ? [month] : [month, quarter]
  })
}

/** The newest months from `first` on that lie before `end`. */
function monthsBetween(first: string, end: string, limit: number): string[] {
  const months: string[] = []
  const before = (month: string) => lastMonthEnd(month).slice(0, 7)
  for (let month = before(end); month >= first && months.length !== limit; month = before(month)) months.push(month)
  return months
}

/** The first month with an issued invoice, and those from the running month on. */
const issuedMonths = (db: Books, running: string): string[] =>
  rows<{ month: string | null }>(
    db,
    `SELECT substr(MIN(issue_date), 1, 7) AS month FROM invoices WHERE status = 'issued'
     UNION SELECT substr(issue_date, 1, 7) FROM invoices WHERE status = 'issued' AND issue_date >= ?`,
    running,
  ).flatMap(({ month }) => month ?? [])

const voidedMonths = (db: Books): string[] =>
  rows<{ issued: string; voided: string }>(
    db,
    `SELECT DISTINCT substr(issue_date, 1, 7) AS issued, substr(entry_date, 1, 7) AS voided
     FROM invoices i JOIN journal_entries e ON e.reverses_id = i.entry_id WHERE status = 'void'`,
  ).flatMap(({ issued, voided }) => (issued === voided ? [] : [issued, voided]))

/** The period of a month; null if there is no such month. */
function monthPeriod(month: string): TaxPeriod | null {
  const to = monthEnd(month)
  return to === null ? null : { kind: 'month', label: month, from: `${month}-01`, to }
}

function quarterOf({ label }: TaxPeriod): TaxPeriod {
  const year = label.slice(0, 4)
  const quarter = Math.ceil(Number(label.slice(5)) / 3)
  const monthOf = (month: number) => `${year}-${String(month).padStart(2, '0')}`
  return {
    kind: 'quarter',
    label: `${year}-Q${quarter}`,
    from: `${monthOf(quarter * 3 - 2)}-01`,
    to: monthEnd(monthOf(quarter * 3)) as string,
  }
}
