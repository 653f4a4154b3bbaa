/**
 * Finds how a statement tells what moved. What explains its running balance is right. Where there is none, the headings
 * tell, and then signs and decimals; a heading counts only where money stands under it.
 */
import { type MoneyColumn, moneyColumn, type SideColumn, sideColumn } from './money-columns'
import { amountsIn, balancesIn, type MoneyPlaces } from './moved-amounts'
import { type Cents, type Course, coursesOf, isExplained } from './running-balance'
import type { MoneyKind } from './statement-words'

export interface Movements {
  /** The headings of the columns that are free, by their places. */
  headings: Map<number, string>
  /** Those with a date. */
  rows: string[][]
  courses: Course[]
}

/** One way to read the amounts. The lower its rank, the more speaks for it. */
interface Way {
  rank: number
  places: Partial<MoneyPlaces>
  /** Whether signs, words or headings tell which way the money went. */
  isTold: boolean
}

const NOWHERE: MoneyPlaces = { amount: null, debit: null, credit: null, direction: null, fee: null, balance: null }

export function findMoney(movements: Movements): MoneyPlaces {
  const { headings, rows } = movements
  const columns = [...headings].flatMap(([place, heading]) => moneyColumn(place, heading, rows) ?? [])
  const withMoney = columns.filter(({ share }) => share > 0)
  const placesOf = (kind: MoneyKind) => withMoney.filter((column) => column.kind === kind).map(({ place }) => place)
  const sides = sideColumn([...headings.keys()], rows)
  const ways = [
    ...withMoney.flatMap((column) => singleWay(column, sides)),
    ...namedPair(columns),
    ...unnamedPairs(withMoney),
  ].sort((one, other) => one.rank - other.rank)

  const named = placesOf('balance')
  // Where headings say anything of money, they say what the balance is too.
  const unnamed = withMoney.every(({ kind }) => kind === 'unnamed')
    ? withMoney.filter(({ hasDecimals }) => hasDecimals)
    : []
  const balances = [...named, ...unnamed.map(({ place }) => place)]
  // Only a balance can prove that a fee comes off, or tell by its changes which way the money went.
  const lessFees = ways.flatMap((way) => placesOf('fee').map((fee) => ({ ...way, places: { ...way.places, fee } })))
  const byChanges = ways
    .filter(({ places, isTold }) => !isTold && places.amount !== undefined)
    .flatMap((way) => balances.map((balance) => ({ ...way, places: { ...way.places, direction: balance, balance } })))
  const assumed = [...ways, ...lessFees, ...byChanges]
  return proven(assumed, balances, movements) ?? { ...NOWHERE, balance: named[0] ?? null, ...ways[0]?.places }
}

/** The first of some ways that explains a balance. */
function proven(ways: Way[], balances: number[], { rows, courses }: Movements): MoneyPlaces | undefined {
  const stood = balances.map((balance) => balancesIn(rows, balance))
  for (const { places: found, isTold } of ways) {
    const places = { ...NOWHERE, ...found }
    const amounts = amountsIn(rows, places, { courses }).map((amount) => (typeof amount === 'number' ? amount : 0))
    const explains =
      (cents: Cents = []) =>
      (course: Course) =>
        isExplained(amounts, cents, course)
    const at = balances.findIndex(
      (balance, at) =>
        (places.balance ?? balance) === balance &&
        ![places.amount, places.debit, places.credit].includes(balance) &&
        (isTold ? coursesOf([]) : courses).some(explains(stood[at])),
    )
    if (at >= 0) return { ...places, balance: balances[at] ?? null }
  }
  return undefined
}

/** How much speaks for a column that has the whole amount, by its heading. Others have a part of it. */
const RANKS: Partial<Record<MoneyKind, number>> = { own: 0, priced: 0.9, amount: 1, unnamed: 5, beside: 8 }

function singleWay({ place, kind, cells, share, isSigned, hasDecimals }: MoneyColumn, sides?: SideColumn): Way[] {
  const rank = RANKS[kind]
  if (rank === undefined) return []
  const isMarked = !isSigned && cells.some((cell) => cell?.side)
  const direction = isMarked ? place : sides && (!isSigned || isNews(sides, cells)) ? sides.place : null
  const doubts = (isSigned ? 0 : direction === null ? 3.5 : 0.5) + (share < 0.5 ? 6 : 0)
  const looksLikeNumber = kind === 'unnamed' && !isSigned && !hasDecimals
  return [
    {
      rank: rank + doubts + (looksLikeNumber ? 4 : 0),
      places: { amount: place, direction },
      isTold: isSigned || direction !== null,
    },
  ]
}

/** Whether words tell more than the signs do: among signs, "Debit" on every row is a kind of card. */
function isNews({ sides }: SideColumn, cells: MoneyColumn['cells']): boolean {
  const out = cells.filter((cell, at) => cell && sides[at] === 'out')
  return sides.includes('in') && out.filter((cell) => cell?.sign !== '-').length > out.length / 2
}

/** Money out and money in, under headings of their own. One of them may never have any. */
function namedPair(columns: MoneyColumn[]): Way[] {
  const [debit, credit] = (['debit', 'credit'] as const).map((kind) => {
    const named = columns.filter((column) => column.kind === kind)
    return named.find(({ share }) => share > 0) ?? named[0]
  })
  if (!debit?.share && !credit?.share) return []
  const rank = debit && credit && isFilledTwice(debit, credit) ? 4.6 : 3
  return [{ rank, places: { debit: debit?.place ?? null, credit: credit?.place ?? null }, isTold: true }]
}

/** The same without headings: of two columns, each row has something in one. What goes out mostly stands first. */
function unnamedPairs(columns: MoneyColumn[]): Way[] {
  const unnamed = columns.filter(({ kind, hasDecimals }) => kind === 'unnamed' && hasDecimals)
  return unnamed.flatMap((first, at) => {
    const second = unnamed[at + 1]
    if (!second || isFilledTwice(first, second) || first.share + second.share < 0.8) return []
    const isInFirst = second.isSigned && !first.isSigned
    const [out, into] = [first.place, second.place]
    return [
      { rank: isInFirst ? 6.5 : 6, places: { debit: out, credit: into }, isTold: false },
      { rank: isInFirst ? 6 : 6.5, places: { debit: into, credit: out }, isTold: false },
    ]
  })
}

const isFilledTwice = (one: MoneyColumn, other: MoneyColumn): boolean =>
  one.cells.some((cell, at) => Boolean(cell?.cents && other.cells[at]?.cents))
