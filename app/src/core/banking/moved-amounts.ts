/** Reads what moved in each row of a statement, from the columns that tell it. */
import { type Course, signedByBalance } from './running-balance'
import { amountReader, type WrittenAmount } from './statement-amounts'
import { type Side, sideOf } from './statement-words'

/** The columns that tell what moved, counted from 0; null where the file has none. */
export interface MoneyPlaces {
  amount: number | null
  /** Money out and money in, where each has a column of its own. */
  debit: number | null
  credit: number | null
  /**
   * Which way amounts without signs went: in words, by the marks behind them when it is their own column, or as the
   * balance changes when it is that one's.
   */
  direction: number | null
  /** What the bank has kept besides, where the amount does not tell it. */
  fee: number | null
  balance: number | null
}

export interface MoneyReading {
  /** In which the rows may stand. */
  courses: Course[]
  /** Whether the file writes money that leaves the account as a positive number, as most cards do. */
  flipSign?: boolean
}

type Amounts = (WrittenAmount | null)[]

/** For each row the cents that the account gains, or in words why that cannot be told. */
export function amountsIn(rows: string[][], places: MoneyPlaces, reading: MoneyReading): (number | string)[] {
  const moved = places.amount === null ? betweenColumns(rows, places, reading) : inOneColumn(rows, places, reading)
  const [fees = []] = moneyIn(rows, [places.fee])
  return moved.map((amount, at) =>
    typeof amount === 'string' ? amount : amount - Math.abs(fees[at]?.cents ?? 0) || 'the amount is zero',
  )
}

function betweenColumns(rows: string[][], { debit, credit }: MoneyPlaces, { flipSign }: MoneyReading) {
  const [out = [], into = []] = moneyIn(rows, [debit, credit])
  return rows.map((_, at) => {
    const [lost, gained] = [out[at]?.cents ?? 0, into[at]?.cents ?? 0]
    if (lost && gained) return 'both the debit and the credit column have a value'
    return (Math.abs(gained) - Math.abs(lost)) * (flipSign ? -1 : 1)
  })
}

function inOneColumn(rows: string[][], places: MoneyPlaces, reading: MoneyReading) {
  const [amounts = []] = moneyIn(rows, [places.amount])
  const signed = signedAmounts(rows, amounts, places, reading)
  return amounts.map((written, at) => {
    if (!written) return 'could not read the amount'
    return signed[at] ?? 'nothing tells whether it came in or went out'
  })
}

/** Whether all that moved is written without a minus, and nothing else tells which way it went. */
export const isOneSided = (rows: string[][], { amount, direction }: MoneyPlaces): boolean =>
  amount !== null &&
  direction === null &&
  rows.every((cells) => {
    const written = readAny(cells[amount] ?? '')
    return written?.sign !== '-' && !written?.side
  })

const readAny = amountReader([])

/** What the account stood at in each row; null where it does not say. */
export const balancesIn = (rows: string[][], place: number | null): (number | null)[] =>
  moneyIn(rows, [place])
    .flat()
    .map((written) => written && (written.side === 'out' ? -written.cents : written.cents))

/** The amounts of some columns. One can tell how those of another are written. */
function moneyIn(rows: string[][], places: (number | null)[]): Amounts[] {
  const columns = places.map((place) => (place === null ? [] : rows.map((cells) => cells[place] ?? '')))
  const read = amountReader(columns.flat())
  return columns.map((texts) => texts.map(read))
}

/** The amounts with the signs of the account; null where nothing tells them. */
function signedAmounts(
  rows: string[][],
  amounts: Amounts,
  { amount, direction, balance }: MoneyPlaces,
  { courses, flipSign }: MoneyReading,
): readonly (number | null)[] {
  if (direction === null) return flipSign ? flipped(amounts) : amounts.map(plain)
  if (direction === balance) {
    const balances = balancesIn(rows, balance)
    const ways = courses.map((course) => signedByBalance(amounts.map(plain), balances, course))
    return ways.find((signed) => signed !== null) ?? []
  }
  const sides = direction === amount ? marksOf(amounts) : rows.map((cells) => sideOf(cells[direction] ?? ''))
  const out = amounts.filter((written, at) => written && sides[at] === 'out')
  // Some write a minus before money out as well. Where they mostly don't, it takes a movement back.
  const isSigned = out.filter((written) => written?.sign === '-').length > out.length / 2
  return amounts.map((written, at) => {
    if (!written || !sides[at]) return null
    return sides[at] === 'out' && !isSigned ? -written.cents : written.cents
  })
}

/** As written. "CR" alone says that something is taken off what is owed. */
const plain = (written: WrittenAmount | null): number | null =>
  written && (written.side === 'in' ? -written.cents : written.cents)

/** An amount with a plus among others without any sign came in, whichever way those went. */
function flipped(amounts: Amounts): (number | null)[] {
  const signs = new Set(amounts.map((written) => written?.sign))
  const isPlusMeant = signs.has(null) && !signs.has('-')
  return amounts.map((written) => {
    const cents = plain(written)
    return cents !== null && !(isPlusMeant && written?.sign === '+') ? -cents : cents
  })
}

/** Where only one side is marked, all others are of the other. */
function marksOf(amounts: Amounts): (Side | undefined)[] {
  const marks = new Set(amounts.flatMap((written) => written?.side ?? []))
  const [mark] = marks
  const unmarked = marks.size === 1 ? (mark === 'in' ? 'out' : 'in') : undefined
  return amounts.map((written) => written?.side ?? unmarked)
}
