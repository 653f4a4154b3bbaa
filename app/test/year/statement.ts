/** The monthly statement of the current account, as a file from the bank. */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { rows } from '../../src/core/ledger/books'
import { type Bakery, daysAfter, FIRST_DAY } from './bakery'
import { numberIn } from './chart'

export interface StatementLine {
  date: string
  description: string
  amount: number
  /** The journal line that it shows; missing for what the bank did by itself. */
  lineId?: number
}

/** Creates the statement. Returns its lines, and the path of the file, whose format alternates. */
export function printStatement(bakery: Bakery, monthEnd: string): { path: string; statement: StatementLine[] } {
  const statement = [...whatArrived(bakery, monthEnd), ...whatTheBankDid(bakery, monthEnd)]
  statement.sort((one, other) => (one.date < other.date ? -1 : 1))
  const isOfx = Number(monthEnd.slice(5, 7)) % 2 === 1
  const path = join(bakery.folder('Statements'), `Account ${monthEnd}.${isOfx ? 'ofx' : 'csv'}`)
  writeFileSync(path, isOfx ? asOfx(statement, monthEnd) : asCsv(statement))
  return { path, statement }
}

/** Entries from the books, which reach the bank up to three days later. Reversed ones never do. */
const whatArrived = ({ books, town }: Bakery, monthEnd: string): StatementLine[] =>
  rows<StatementLine & { lineId: number }>(
    books(),
    `SELECT l.id AS lineId, e.entry_date AS date, e.memo AS description, debit_cents - credit_cents AS amount
     FROM journal_lines l JOIN journal_entries e ON e.id = l.entry_id JOIN accounts a ON a.id = l.account_id
     WHERE a.code = ? AND e.entry_date BETWEEN ? AND ? AND e.source NOT IN ('import', 'accountant')
       AND e.reverses_id IS NULL AND NOT EXISTS (SELECT 1 FROM journal_entries r WHERE r.reverses_id = e.id)`,
    numberIn(town.chart, '1000'),
    FIRST_DAY,
    monthEnd,
  )
    .map((line) => ({ ...line, date: daysAfter(line.date, line.lineId % 4) }))
    .filter(({ date, lineId }) => date <= monthEnd && !town.shown.has(lineId))

function whatTheBankDid({ by, size, town }: Bakery, monthEnd: string): StatementLine[] {
  const month = monthEnd.slice(0, 8)
  const paidByCard = () => ({
    date: `${month}${10 + by.below(18)}`,
    description: 'FUEL STATION 12',
    amount: -100 - by.below(90),
  })
  return [
    { date: `${month}05`, description: 'HARBOUR ENERGY DIRECT DEBIT', amount: -1 - by.below(40_000) },
    { date: `${month}20`, description: 'LOAN INSTALMENT', amount: -50_000 },
    { date: monthEnd, description: 'MONTHLY ACCOUNT FEE', amount: -1500 },
    ...Array.from({ length: Math.ceil(40 * size) }, paidByCard),
    ...town.payouts
      .filter(({ date }) => date.startsWith(month))
      .map((payout) => ({ description: 'STRIPE PAYOUT', ...payout })),
  ]
}

const asCsv = (statement: StatementLine[]): string =>
  [
    'Date,Description,Amount',
    ...statement.map(({ date, description, amount }) =>
      [date.split('-').reverse().join('/'), `"${description.replaceAll('"', '""')}"`, money(amount)].join(),
    ),
  ].join('\r\n')

const asOfx = (statement: StatementLine[], monthEnd: string): string =>
  [
    '<OFX><STMTRS><BANKACCTFROM><ACCTID>4410<ACCTTYPE>CHECKING</BANKACCTFROM><BANKTRANLIST>',
    ...statement.flatMap(({ date, description, amount }, at) => [
      `<STMTTRN><DTPOSTED>${date.replaceAll('-', '')}<TRNAMT>${money(amount)}<FITID>${monthEnd}/${at}`,
      `<NAME>${description.replaceAll('&', '&amp;')}</STMTTRN>`,
    ]),
    '</BANKTRANLIST></STMTRS></OFX>',
  ].join('\n')

const money = (cents: number): string => (cents / 100).toFixed(2)
