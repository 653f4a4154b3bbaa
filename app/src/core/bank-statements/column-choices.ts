/** The possible choices of the columns that tell what moved, and how likely each is. */
import type { MoneyColumn, SideColumn } from './money-columns'
import { type MoneyPlaces, NOWHERE } from './moved-amounts'
import type { Side } from './sides'

/** One possible choice of columns. The lower its rank, the likelier it is. */
export interface ColumnChoice {
  rank: number
  places: MoneyPlaces
}

/** All choices. `sides` is a column with words for the direction. */
export function columnChoices(columns: MoneyColumn[], sides?: SideColumn): ColumnChoice[] {
  const withMoney = columns.filter(({ share }) => share > 0)
  const singles = withMoney.flatMap((column) => {
    const more = isBeforeTax(column, withMoney) ? 2 : 0
    return singleColumn(column, sides).map((choice) => ({ ...choice, rank: choice.rank + more }))
  })
  return [...singles, ...namedPair(columns), ...unnamedPairs(withMoney), ...halfEmptyPairs(columns)]
}

/** Whether a column lacks the tax that another one includes. The whole was paid. */
const isBeforeTax = (net: MoneyColumn, columns: MoneyColumn[]): boolean =>
  columns.some(
    (tax) =>
      tax.kind === 'beside' &&
      columns.some(
        (whole) =>
          whole !== net &&
          whole !== tax &&
          whole.cells.every((cell, at) => (net.cells[at]?.cents ?? 0) + (tax.cells[at]?.cents ?? 0) === cell?.cents),
      ),
  )

/**
 * Names the neighbour of a single column for money out or in, if the rows fill now the one and now the other: "Payment"
 * is money out beside "Deposit", and money in beside "Charge".
 */
export function withPartner(columns: MoneyColumn[]): MoneyColumn[] {
  const [single, another] = columns.filter(({ kind }) => kind === 'debit' || kind === 'credit')
  if (!single?.share || another) return columns
  const partner = columns.find(
    (column) =>
      column.kind === 'unnamed' &&
      column.share > 0 &&
      column.hasDecimals &&
      Math.abs(column.place - single.place) === 1 &&
      areFilledInTurn(single, column),
  )
  const kind = single.kind === 'debit' ? 'credit' : 'debit'
  return columns.map((column) => (column === partner ? { ...column, kind } : column))
}

/** The rank of a column by its heading, or of two columns with money out in one and money in in the other. */
const RANKS = {
  own: 0,
  amount: 1,
  pair: 3,
  doubtfulPair: 4.6,
  unnamed: 5,
  unnamedPair: 4.9,
  beside: 8,
  halfEmptyPair: 9,
}

/** What is added to the rank for each thing that speaks against a column. */
const DOUBTS = { hasNoSigns: 0.5, hasOneSide: 3.5, looksLikeNumber: 4, isSparse: 6 }

/** One column with the whole amount. If it has no signs, another may tell the direction. */
function singleColumn(
  { place, kind, cells, share, isSigned, hasDecimals }: MoneyColumn,
  sides?: SideColumn,
): ColumnChoice[] {
  if (kind === 'debit' || kind === 'credit' || kind === 'balance' || kind === 'fee') return []
  const isMarked = !isSigned && cells.some((cell) => cell?.side)
  const said = isMarked ? place : (sides?.place ?? null)
  // Where words tell less than the signs, only a balance can prove them right.
  const directions = isSigned && sides && !isNews(sides, cells) ? [null, said] : [said]
  // Of two equal columns, the fuller one is likelier.
  let rank = RANKS[kind] + 0.1 * (1 - share)
  if (!isSigned && !isMarked) rank += said === null ? DOUBTS.hasOneSide : DOUBTS.hasNoSigns
  if (!isSigned && !hasDecimals && kind === 'unnamed') rank += DOUBTS.looksLikeNumber
  if (share < 0.5) rank += DOUBTS.isSparse
  return directions.map((direction, at) => ({
    rank: rank + 0.05 * at,
    places: { ...NOWHERE, amount: place, direction },
  }))
}

/**
 * Whether a column with words for the direction tells more than the signs. "Debit" on every row may only be the kind of
 * card. If most of what it calls money in has a minus, its letters mean something else.
 */
function isNews({ sides }: SideColumn, cells: MoneyColumn['cells']): boolean {
  const isMostlyPlain = (side: Side) => {
    const marked = cells.filter((cell, at) => cell && sides[at] === side)
    return marked.filter((cell) => cell?.sign !== '-').length >= marked.length / 2
  }
  return isMostlyPlain('in') && isMostlyPlain('out')
}

/** Two columns for money out and money in, found by their headings. One of them may be empty. */
function namedPair(columns: MoneyColumn[]): ColumnChoice[] {
  const [debit, credit] = (['debit', 'credit'] as const).map((kind) => {
    const named = columns.filter((column) => column.kind === kind)
    const filled = named.filter(({ share }) => share > 0)
    // "Deposit slip" has numbers too.
    return filled.find(({ hasDecimals }) => hasDecimals) ?? filled[0] ?? named[0]
  })
  if (!debit?.share && !credit?.share) return []
  // A single one may be only a part of the total, such as "Charges" in a list of payouts.
  const rank = debit && credit && !isFilledTwice(debit, credit) ? RANKS.pair : RANKS.doubtfulPair
  return [{ rank, places: { ...NOWHERE, debit: debit?.place ?? null, credit: credit?.place ?? null } }]
}

/** Two such columns without headings, of which each row fills only one. Money out mostly comes first. */
function unnamedPairs(columns: MoneyColumn[]): ColumnChoice[] {
  const unnamed = columns.filter(({ kind }) => kind === 'unnamed')
  return unnamed.flatMap((first, at) => {
    const second = unnamed.slice(at + 1).find((other) => {
      // Next to amounts with decimals, whole numbers are amounts too.
      const isNext = other.place === first.place + 1 && (first.hasDecimals || other.hasDecimals)
      return areFilledInTurn(first, other) && (isNext || (first.hasDecimals && other.hasDecimals))
    })
    if (!second) return []
    const [out, into] = second.isSigned && !first.isSigned ? [second, first] : [first, second]
    return eitherOrder(out, into, RANKS.unnamedPair)
  })
}

/** Pairs without headings with one empty column, as in a list of purchases alone. Only a balance can prove them. */
function halfEmptyPairs(columns: MoneyColumn[]): ColumnChoice[] {
  const unnamed = columns.filter(({ kind }) => kind === 'unnamed')
  return unnamed.flatMap((full) => {
    const empty = unnamed.find(({ place, share }) => share === 0 && Math.abs(place - full.place) === 1)
    return empty && full.hasDecimals && !full.isSigned ? eitherOrder(full, empty, RANKS.halfEmptyPair) : []
  })
}

const eitherOrder = (out: MoneyColumn, into: MoneyColumn, rank: number): ColumnChoice[] => [
  { rank, places: { ...NOWHERE, debit: out.place, credit: into.place } },
  { rank: rank + 0.05, places: { ...NOWHERE, debit: into.place, credit: out.place } },
]

/** Whether most rows fill one of the two columns, and none both. */
const areFilledInTurn = (one: MoneyColumn, other: MoneyColumn): boolean =>
  !isFilledTwice(one, other) && one.share + other.share >= 0.6

const isFilledTwice = (one: MoneyColumn, other: MoneyColumn): boolean =>
  one.cells.some((cell, at) => Boolean(cell?.cents && other.cells[at]?.cents))
