/**
 * Lives through some months of a business: once with somebody careful, to judge each answer of the program, and once with
 * somebody who follows the program, to see how wrong their books are in the end.
 */
import { value } from '../../src/core/ledger/books'
import { plainMoney, sumOf } from '../../src/core/ledger/money'
import type { Business } from './business'
import { monthAfter } from './days'
import { type Office, openOffice, recordThrough } from './keeping'
import type { Movement } from './movements'
import { bringIn, goThrough, type Judged } from './review'

export interface Lived {
  business: string
  seed: number
  rows: Judged[]
  /** By how many cents the figures of whoever follows the program are wrong. */
  errors: Record<string, number>
  /** What the program takes for money that the careful person has booked twice. They have not. */
  alarms: string[]
  /** How the careful person's books are not as they must be. Then this measure is wrong, and not the program. */
  unsound: string[]
}

export async function liveThrough(business: Business, seed: number): Promise<Lived> {
  const careful = await walk(business, seed, true)
  const trusting = await walk(business, seed, false)
  const errors = Object.entries(careful.figures).map(([name, cents]) => [name, (trusting.figures[name] ?? 0) - cents])
  const { rows, alarms, unsound } = careful
  return { business: business.name, seed, rows, errors: Object.fromEntries(errors), alarms, unsound }
}

async function walk(business: Business, seed: number, isCareful: boolean) {
  const office = await openOffice(business, seed)
  try {
    const rows: Judged[] = []
    for (const statement of office.statements) {
      await recordThrough(office, statement.on)
      await bringIn(office, statement)
      rows.push(...(await goThrough(office, statement.through, isCareful)))
    }
    const twice = await office.ask('entries:twice', { through: monthAfter(business.from, business.months + 1) })
    const alarms = twice.map(
      ({ memo, date, earlier }) =>
        `“${memo}” of ${date} as ${earlier.map((each) => `“${each.memo}” of ${each.date}`).join(', ')}`,
    )
    return { rows, figures: figuresOf(office), alarms, unsound: unsoundIn(office) }
  } finally {
    office.close()
  }
}

const FIGURES = {
  bank: "code = '1000'",
  card: "code = '2100'",
  receivables: "code IN ('1100', '1200')",
  payables: "code = '2000'",
  profit: "type IN ('revenue', 'expense')",
}

const figuresOf = ({ db }: Office): Record<string, number> =>
  Object.fromEntries(
    Object.entries(FIGURES).map(([name, which]) => [
      name,
      value<number>(
        db,
        `SELECT IFNULL(SUM(debit_cents - credit_cents), 0) FROM journal_lines l JOIN accounts a ON a.id = l.account_id
         WHERE ${which}`,
      ) ?? 0,
    ]),
  )

/** Holds the books against the movements that they were made from. */
function unsoundIn(office: Office): string[] {
  const { movements, statements, business, refusals } = office
  const told = movements.filter(({ isTold, entries }) => isTold || entries)
  const moved = (isCard: boolean) =>
    sumOf(
      told.filter(({ stream }) => Boolean(stream.isCard) === isCard),
      ({ amount }) => amount,
    )
  const { bank, card } = figuresOf(office)
  const isMissing = ({ isTold, shown }: Movement) => !isTold && shown <= (statements.at(-1)?.through ?? '')
  return [
    ...refusals,
    ...movements.filter(isMissing).map(({ shown, texts }) => `${texts.join(' ')} of ${shown} never came in.`),
    ...(bank === business.opening + moved(false) ? [] : [`The bank balance of ${plainMoney(bank ?? 0)} is wrong.`]),
    ...(card === moved(true) ? [] : [`The balance of the card, ${plainMoney(card ?? 0)}, is wrong.`]),
  ]
}
