/** The workpapers that go into detail: every open invoice and bill by its age, and every line of the ledger. */
import { type Books, rows } from '../ledger/books'
import { sumOf } from '../ledger/money'
import { apAging } from '../purchasing/ageing'
import { arAging } from '../sales/ageing'
import type { Cell } from '../table-files/sheet-writing'
import { AGING_BUCKETS, type AgingReport, type Owed } from '../trade/ageing'
import type { WorkpaperPeriod } from './statement-sheets'
import { bold, dated, FIRST_ROW, money, moneyIfAny, type Schedule, sumOver } from './workpaper-sheet'

/** A document that waits for its money, whichever side owes it. */
interface Waiting extends Owed {
  party: string
  reference: string
  due_date: string
}

export const receivablesSheet = (db: Books, { to }: WorkpaperPeriod): Schedule =>
  ageingSheet(
    arAging(db, { asOf: to }),
    ({ customer_name, number, ...invoice }) => ({ ...invoice, party: customer_name, reference: number }),
    {
      title: 'Receivables ageing',
      party: 'Customer',
      source:
        'Issued invoices with a balance, aged on the due date. Drafts are not debts and are excluded, which is why this agrees with the balance sheet.',
    },
  )

export const payablesSheet = (db: Books, { to }: WorkpaperPeriod): Schedule =>
  ageingSheet(apAging(db, { asOf: to }), ({ vendor_name, ...bill }) => ({ ...bill, party: vendor_name }), {
    title: 'Payables ageing',
    party: 'Vendor',
    source: 'Entered bills with a balance, aged on the due date. Drafts and void bills are excluded.',
  })

/** The columns of the buckets, and that of the totals behind them. */
const BUCKET_COLUMNS = ['E', 'F', 'G', 'H', 'I']
const TOTAL_COLUMN = 'J'

function ageingSheet<Document extends Owed>(
  { asOf, rows, buckets, total }: AgingReport<Document>,
  waitingOf: (document: Document) => Waiting,
  { title, party, source }: Pick<Schedule, 'title' | 'source'> & { party: string },
): Schedule {
  const last = FIRST_ROW + rows.length - 1
  const lines = rows.map((document, at): Cell[] => {
    const { party, reference, due_date, daysLate, balance } = waitingOf(document)
    const row = FIRST_ROW + at
    return [
      ...[party, reference, dated(due_date), daysLate || null],
      ...AGING_BUCKETS.map((bucket) => (bucket === document.bucket ? money(balance) : null)),
      { ...money(balance), f: `SUM(E${row}:I${row})` },
    ]
  })
  const sums = AGING_BUCKETS.map((bucket, at) => sumOver(BUCKET_COLUMNS[at] ?? '', FIRST_ROW, last, buckets[bucket]))
  return {
    title,
    period: `As at ${asOf}`,
    source,
    columns: [
      [party, 28],
      ['Reference', 16],
      ['Due', 12],
      ['Days late', 11],
      ...AGING_BUCKETS.map((bucket): [string, number] => [bucket === 'current' ? 'Current' : bucket, 14]),
      ['Total', 15],
    ],
    rows: [...lines, [bold('Total'), null, null, null, ...sums, sumOver(TOTAL_COLUMN, FIRST_ROW, last, total)]],
  }
}

interface LedgerLine {
  code: string
  name: string
  entry_date: string
  entry_id: number
  entry_memo: string
  line_memo: string
  reverses_id: number | null
  debit_cents: number
  credit_cents: number
}

export function ledgerSheet(db: Books, { from, to }: WorkpaperPeriod): Schedule {
  // Account by account, each along its own index: so no line has to be sorted.
  const lines = rows<LedgerLine>(
    db,
    `SELECT code, a.name, entry_date, entry_id, e.memo AS entry_memo, l.memo AS line_memo, reverses_id,
       debit_cents, credit_cents
     FROM accounts a CROSS JOIN journal_lines l ON l.account_id = a.id JOIN journal_entries e ON e.id = entry_id
     WHERE dated BETWEEN ? AND ? ORDER BY code, dated, l.id`,
    from,
    to,
  )
  return {
    title: 'General ledger detail',
    tab: 'GL detail',
    period: `${from} to ${to}`,
    source:
      'Every line in the period. The entry number is the one shown in the Journal, so any row here can be opened in the program.',
    columns: [
      ['Account', 12],
      ['Name', 28],
      ['Date', 12],
      ['Entry', 9],
      ['Memo', 46],
      ['Debit', 15],
      ['Credit', 15],
    ],
    rows: ledgerRows(lines),
  }
}

/** Made as they are written: a busy year has more of them than should lie in the memory at once. */
function* ledgerRows(lines: LedgerLine[]): Generator<Cell[]> {
  for (const line of lines) {
    const { code, name, entry_date, entry_id, debit_cents, credit_cents } = line
    yield [code, name, dated(entry_date), entry_id, memoOf(line), moneyIfAny(debit_cents), moneyIfAny(credit_cents)]
  }
  const last = FIRST_ROW + lines.length - 1
  const sum = (column: string, figure: 'debit_cents' | 'credit_cents') =>
    sumOver(
      column,
      FIRST_ROW,
      last,
      sumOf(lines, (line) => line[figure]),
    )
  yield [bold('Total'), null, null, null, null, sum('F', 'debit_cents'), sum('G', 'credit_cents')]
}

const memoOf = ({ entry_memo, line_memo, reverses_id }: LedgerLine): string =>
  `${entry_memo || line_memo}${reverses_id === null ? '' : ` (reverses #${reverses_id})`}`
