/** Measures imports from other programs: transactions, and a whole company. */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Task } from '../measure'
import type { Place, Readings } from '../room'
import { month, times } from '../years'

const TRANSACTIONS = 5000
const PEOPLE = 3000

export const readings: Readings = {
  'qb:available': {},
  'iif:history': {},
}

export function works({ ask, folder }: Place): Task[] {
  const fileOf = (name: string, lines: string[]): string => {
    writeFileSync(join(folder, name), lines.join('\n'))
    return join(folder, name)
  }
  let written = 0
  let path = ''
  const files = {
    customers: fileOf('customers.csv', ['Customer,Terms', ...times(PEOPLE).map((n) => `Person ${n},Net 30`)]),
    openInvoices: fileOf('open.csv', [
      'Type,Date,Num,Name,Due Date,Open Balance',
      ...times(PEOPLE).map((n) => `Invoice,03/16/2026,${n},Person ${n},04/15/2026,10.00`),
    ]),
    trialBalance: fileOf('trial-balance.csv', [
      ',Debit,Credit',
      `Accounts Receivable,${PEOPLE * 10}.00,`,
      `Sales,,${PEOPLE * 10}.00`,
    ]),
  }
  return [
    {
      what: `An IIF file of ${TRANSACTIONS} sales brought in`,
      prepare() {
        path = fileOf('till.iif', iifOf(written++))
      },
      work: () => ask('iif:apply', { path }),
      atMost: { ms: 2000 },
      turns: 3,
    },
    {
      what: `Another program's ${PEOPLE} open invoices read`,
      work: () => ask('qb:read', { files, cutover: month(1).to }),
      atMost: { ms: 500 },
    },
  ]
}

const iifOf = (time: number): string[] => [
  '!TRNS\tTRNSTYPE\tDATE\tNAME\tACCNT\tAMOUNT\tDOCNUM',
  '!SPL\tTRNSTYPE\tDATE\tNAME\tACCNT\tAMOUNT',
  '!ENDTRNS',
  ...times(TRANSACTIONS).flatMap((n) => {
    const [year, numbered, day] = month(1).to.split('-')
    const sale = `CASH SALE\t${numbered}/${day}/${year}\tTill`
    const amount = ((100 + n) / 100).toFixed(2)
    return [`TRNS\t${sale}\tCash in Bank\t${amount}\t${time}-${n}`, `SPL\t${sale}\tSales\t-${amount}`, 'ENDTRNS']
  }),
]
