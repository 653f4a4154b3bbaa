/**
 * Finds the columns of a statement that tell what moved. Columns that explain the running balance are right. Without a
 * balance, the headings decide, then signs and decimals; a heading counts only if there is money under it.
 */
import { currencyBeside, isMixed } from './currencies'
import { type MoneyColumn, moneyColumn, type SideColumn, sideColumn } from './money-columns'
import { amountsIn, balancesIn, type MoneyPlaces } from './moved-amounts'
import { type Course, coursesOf, isExplained } from './running-balance'
import { isLeftSide, isOtherKind, isPaidOff, type MoneyKind, type Side, whyNoMovement } from './statement-words'
import { areTurned } from './turned-signs'

export interface Movements {
  /** The headings of all columns but that of the dates, by their places. */
  headings: Map<number, string>
  /** The rows that have a date. */
  rows: string[][]
  courses: Course[]
}

/** One possible choice of columns. The lower its rank, the likelier it is. */
interface Way {
  rank: number
  places: Partial<MoneyPlaces>
  /** Whether signs, words or headings tell which way the money went. */
  isTold: boolean
}

const NOWHERE: MoneyPlaces = { amount: null, debit: null, credit: null, direction: null, fee: null, balance: null }

export function findMoney(movements: Movements): MoneyPlaces {
  const { headings, rows } = movements
  const columns = withPartner([...headings].flatMap(([place, heading]) => moneyColumn(place, heading, rows) ?? []))
  const withMoney = columns.filter(({ share }) => share > 0)
  const placesOf = (kind: MoneyKind) => withMoney.filter((column) => column.kind === kind).map(({ place }) => place)
  const wordy = [...headings].flatMap(([place, heading]) => (isOtherKind(heading) ? [] : place))
  const sides = sideColumn(wordy, rows)
  const pairs = [...namedPair(columns), ...unnamedPairs(withMoney)]
  const singles = withMoney.flatMap((column) => {
    const currency = currencyBeside(column.place, headings, rows)
    const doubt = currency !== null && isMixed(currency, rows) ? DOUBTS.isMixed : 0
    return singleWay(column, sides).map((way) => ({ ...way, rank: way.rank + doubt }))
  })
  const ways = [...singles, ...pairs]
    .map((way) => asWordsTell(way, wordy, movements))
    .sort((one, other) => one.rank - other.rank)

  const named = placesOf('balance')
  // If any heading speaks of money, the balance has a heading of its own. Only without such headings may it be any
  // column with decimals.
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
  const { courses } = movements
  return (
    proven(assumed, balances, rows, courses) ??
    proven(ledgerWays(pairs, movements), balances, rows, courses) ??
    proven(
      assumed.filter(({ isTold }) => isTold),
      balances,
      rows,
      coursesOf([]),
    ) ?? { ...NOWHERE, balance: named[0] ?? null, ...ways[0]?.places }
  )
}

/** The columns read the other way round, if the words in another one say so. */
function asWordsTell(way: Way, wordy: number[], { rows, courses }: Movements): Way {
  const { places } = way
  const read = amountsIn(rows, { ...NOWHERE, ...places }, { courses })
  const direction = wordy.find((place) =>
    areTurned(
      read,
      rows.map((cells) => cells[place] ?? ''),
    ),
  )
  if (direction === undefined) return way
  return places.amount === undefined ? swapped(way) : { ...way, places: { ...places, direction }, isTold: true }
}

/**
 * In the ledger of another program, money in stands under "Debit". The balance of a card may behave like that too, as it
 * tells what is owed.
 */
const ledgerWays = (pairs: Way[], { headings, rows }: Movements): Way[] =>
  rows.some((cells) => cells.some(isPaidOff))
    ? []
    : pairs.filter(({ places }) => isLeftSide(headings.get(places.debit ?? -1) ?? '')).map(swapped)

const swapped = (way: Way): Way => ({
  ...way,
  places: { debit: way.places.credit ?? null, credit: way.places.debit ?? null },
})

/**
 * Names the neighbour of a single column for money out or in, if the rows fill now the one and now the other: "Payment"
 * is money out beside "Deposit", and money in beside "Charge".
 */
function withPartner(columns: MoneyColumn[]): MoneyColumn[] {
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

/** The first way whose amounts explain a running balance. */
function proven(ways: Way[], balances: number[], rows: string[][], courses: Course[]): MoneyPlaces | undefined {
  const stood = balances.map((place) => ({ place, cents: balancesIn(rows, place) }))
  const isIdle = rows.map((cells) => whyNoMovement(cells) !== undefined)
  for (const { places: found } of ways) {
    const places = { ...NOWHERE, ...found }
    const amounts = amountsIn(rows, places, { courses }).map((amount, at) =>
      typeof amount === 'number' && !isIdle[at] ? amount : 0,
    )
    const balance = stood.find(
      ({ place, cents }) =>
        (places.balance ?? place) === place &&
        ![places.amount, places.debit, places.credit].includes(place) &&
        courses.some((course) => isExplained(amounts, cents, course)),
    )
    if (balance) return { ...places, balance: balance.place }
  }
  return undefined
}

/** The rank of a column by its heading, or of two columns with money out in one and money in in the other. */
const RANKS = { own: 0, priced: 0.9, amount: 1, pair: 3, doubtfulPair: 4.6, unnamed: 5, unnamedPair: 6, beside: 8 }

/** What is added to the rank for each thing that speaks against a column. */
const DOUBTS = { hasNoSigns: 0.5, hasOneSide: 3.5, looksLikeNumber: 4, isSparse: 6, isMixed: 2 }

/** One column with the whole amount. If it has no signs, another may tell the direction. */
function singleWay({ place, kind, cells, share, isSigned, hasDecimals }: MoneyColumn, sides?: SideColumn): Way[] {
  if (kind === 'debit' || kind === 'credit' || kind === 'balance' || kind === 'fee') return []
  const isMarked = !isSigned && cells.some((cell) => cell?.side)
  const direction = isMarked ? place : sides && (!isSigned || isNews(sides, cells)) ? sides.place : null
  const isTold = isSigned || direction !== null
  // Of two equal columns, the fuller one is likelier.
  let rank = RANKS[kind] + 0.1 * (1 - share)
  if (!isSigned) rank += isTold ? DOUBTS.hasNoSigns : DOUBTS.hasOneSide
  if (!isSigned && !hasDecimals && kind === 'unnamed') rank += DOUBTS.looksLikeNumber
  if (share < 0.5) rank += DOUBTS.isSparse
  return [{ rank, places: { amount: place, direction }, isTold }]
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
  return sides.includes('in') && isMostlyPlain('in') && isMostlyPlain('out')
}

/** Two columns for money out and money in, found by their headings. One of them may be empty. */
function namedPair(columns: MoneyColumn[]): Way[] {
  const [debit, credit] = (['debit', 'credit'] as const).map((kind) => {
    const named = columns.filter((column) => column.kind === kind)
    return named.find(({ share }) => share > 0) ?? named[0]
  })
  if (!debit?.share && !credit?.share) return []
  // A single one may be only a part of the total, such as "Charges" in a list of payouts.
  const rank = debit && credit && !isFilledTwice(debit, credit) ? RANKS.pair : RANKS.doubtfulPair
  return [{ rank, places: { debit: debit?.place ?? null, credit: credit?.place ?? null }, isTold: true }]
}

/** Two such columns without headings: neighbours of which each row fills only one. Money out mostly comes first. */
function unnamedPairs(columns: MoneyColumn[]): Way[] {
  const unnamed = columns.filter(({ kind, hasDecimals }) => kind === 'unnamed' && hasDecimals)
  return unnamed.flatMap((first, at) => {
    const second = unnamed[at + 1]
    if (!second || !areFilledInTurn(first, second)) return []
    const [out, into] = second.isSigned && !first.isSigned ? [second, first] : [first, second]
    const way = (debit: MoneyColumn, credit: MoneyColumn) => ({ debit: debit.place, credit: credit.place })
    return [
      { rank: RANKS.unnamedPair, places: way(out, into), isTold: false },
      { rank: RANKS.unnamedPair + DOUBTS.hasNoSigns, places: way(into, out), isTold: false },
    ]
  })
}

/** Whether most rows fill one of the two columns, and none both. */
const areFilledInTurn = (one: MoneyColumn, other: MoneyColumn): boolean =>
  !isFilledTwice(one, other) && one.share + other.share >= 0.6

const isFilledTwice = (one: MoneyColumn, other: MoneyColumn): boolean =>
  one.cells.some((cell, at) => Boolean(cell?.cents && other.cells[at]?.cents))
