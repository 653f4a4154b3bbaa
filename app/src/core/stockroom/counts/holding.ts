/**
 * A count says what was there on its day, also where an earlier one becomes void, or is typed after it. So the next count has
 * then found more than before, or less, and the stock on its day stays as it was counted.
 */
import { laterOf } from '../../dates'
import { groupedBy } from '../../grouping'
import { type Books, row, rows, value } from '../../ledger/books'
import { debitOf, postEntry } from '../../ledger/journal'
import { sumOf } from '../../ledger/money'
import { standingFor, withMending } from '../../ledger/replacements'
import { whereCostStands } from '../costing/cost-lines'
import { existingItemById, type ItemRow } from '../items'
import { isVoidCount, leftOfCount, MOVES_OF_COUNT, type StockMove, saysAll } from '../moves'
import { recordLike } from '../moving-goods'

/** An amount on another account than that of the stock: a debit, above 0, for goods that were gone, a credit for others. */
interface Posted {
  accountId: number | null
  classId: number | null
  cents: number
}

/** Movements that the next count takes over, and what was posted for them. */
interface Passed extends Posted {
  moves: StockMove[]
  /** Where the value has come from that a count typed later has found. */
  origin?: Omit<Posted, 'cents'>
}

interface Reason {
  date: string
  because: string
}

/** What a count has found or missed, as it stands before it becomes void. */
export const foundBy = (db: Books, standing: StockMove[]): Passed[] =>
  [...groupedBy(standing, ({ entry_id }) => entry_id)].map(([entryId, moves]) => {
    const item = existingItemById(db, moves[0].item_id)
    const onStock = 'SELECT SUM(debit_cents - credit_cents) FROM journal_lines WHERE entry_id = ? AND account_id = ?'
    const cents = value<number>(db, onStock, standingFor(db, entryId), item.inventory_account_id) ?? 0
    return { moves, ...whereCostStands(db, item, { entryId }), cents: 0 - cents }
  })

/** The opposite of what a count has changed that was typed after the next one. */
export function oppositeOf(db: Books, ids: number[]): Passed[] {
  const counted = rows<StockMove>(
    db,
    'SELECT * FROM stock_moves WHERE id IN (SELECT value FROM json_each(?)) ORDER BY id',
    JSON.stringify(ids),
  )
  const moves = counted.map((move): StockMove => {
    const opposite = { qty_milli: 0 - move.qty_milli, value_cents: 0 - move.value_cents }
    return { ...move, ...opposite, kind: 'adjust', makes_up_for: move.id }
  })
  const [first] = counted
  if (!first) return []
  const item = existingItemById(db, first.item_id)
  const cents = sumOf(counted, ({ value_cents }) => value_cents)
  const origin = whereCostStands(db, item, { entryId: first.entry_id })
  return [{ moves, accountId: item.cogs_account_id, classId: null, cents, origin }]
}

/**
 * The movements by which the next count makes up for another. They are void together with that, unless either has given way to
 * a bill since.
 */
export function madeUpFor(db: Books, standing: StockMove[]): StockMove[] {
  const madeUp = rows<StockMove>(
    db,
    `SELECT * FROM stock_moves m WHERE makes_up_for IN (SELECT value FROM json_each(?)) AND recorded_with = ?
       AND takes_back IS NULL AND NOT ${isVoidCount('m')} AND ${leftOfCount('m', 'qty_milli')} = qty_milli ORDER BY id`,
    JSON.stringify(standing.map(({ id }) => id)),
    countAfter(db, standing)?.id ?? null,
  )
  const isWhole = ({ id }: StockMove) =>
    madeUp.some(({ makes_up_for }) => makes_up_for === id) && !standing.some(({ takes_back }) => takes_back === id)
  // One entry has posted them all, so they are void together or not at all.
  const whole = [...groupedBy(standing, ({ entry_id }) => entry_id).values()].filter((moves) => moves.every(isWhole))
  const ids = whole.flat().map(({ id }) => id)
  return madeUp.filter(({ makes_up_for }) => ids.includes(makes_up_for as number))
}

/** Lets the next count take over what has changed before it, so that it still comes to what was there. */
export function holdNextCount(db: Books, passed: Passed[], { date, because }: Reason): void {
  const next = countAfter(
    db,
    passed.flatMap(({ moves }) => moves),
  )
  if (!next) return
  const item = existingItemById(db, next.item_id)
  const memo = `The count of ${item.code} on ${next.moved_on} holds, since ${because}`
  // Goods that the stock account had paid for before the next count found them have brought nothing in a second time.
  const paid = passed.flatMap(({ origin }) => (origin ? { ...origin, cents: 0 - paidElsewhere(db, item, next) } : []))
  const known = [...postedFor(db, item, next), ...paid]
  const change = { known, restCents: sumOf(passed, ({ cents }) => cents) }
  const taken = new Map<number | null, number>()
  for (const { moves, origin, ...posted } of passed) {
    const moved_on = laterOf(laterOf(date, next.moved_on), moves[0]?.moved_on ?? date)
    const others = settleWith(change, posted)
    const lines = [
      { ...posted, accountId: item.inventory_account_id, classId: null, cents: 0 - posted.cents },
      ...others,
    ]
    const entry_id = posted.cents
      ? postEntry(
          db,
          { date: moved_on, memo, lines: lines.map(({ cents, ...where }) => ({ ...where, ...debitOf(cents) })) },
          { source: 'stock', reachesArchived: true },
        )
      : null
    for (const { id, created_at, ...move } of moves) {
      const takes_back = taken.get(move.takes_back) ?? null
      const ofNext = { moved_on, entry_id, takes_back, recorded_with: next.id, counts_all: null }
      taken.set(id, recordLike(db, id, { ...move, ...ofNext, note: `since ${because}` }))
    }
  }
}

/** The count that comes after another: on a later day, or typed later on the same one. */
function countAfter(db: Books, moves: StockMove[]): StockMove | null {
  const [first] = moves
  if (!first) return null
  return row(
    db,
    `SELECT * FROM stock_moves m WHERE item_id = ? AND (moved_on, id) > (?, ?) AND ${saysAll('m')}
       AND id NOT IN (SELECT value FROM json_each(?))
     ORDER BY moved_on, id LIMIT 1`,
    first.item_id,
    first.moved_on,
    first.id,
    JSON.stringify(moves.map(({ id }) => id)),
  )
}

/** What the entries of a count come to on each account but that of the stock. */
const postedFor = (
  db: Books,
  { id: itemId, inventory_account_id: stockId }: ItemRow,
  { id }: Pick<StockMove, 'id'>,
): Posted[] =>
  rows(
    db,
    `WITH RECURSIVE ${MOVES_OF_COUNT}, ${withMending(`
       SELECT entry_id FROM stock_moves WHERE id IN counted OR (item_id = @itemId AND takes_back IN counted)`)}
     SELECT account_id AS accountId, class_id AS classId, SUM(debit_cents - credit_cents) AS cents
     FROM posted p JOIN journal_lines l ON l.entry_id = p.id
     WHERE account_id <> @stockId GROUP BY account_id, class_id HAVING cents <> 0 ORDER BY ABS(cents) DESC`,
    { itemId, stockId, id },
  )

/** What the stock account had of the value of a count before that: from an opening balance, for example, or a purchase by card. */
export function paidElsewhere(db: Books, item: ItemRow, { id }: Pick<StockMove, 'id'>): number {
  const worth = value<number>(
    db,
    `WITH ${MOVES_OF_COUNT}
     SELECT SUM(value_cents) FROM stock_moves WHERE id IN counted OR (item_id = @itemId AND takes_back IN counted)`,
    { itemId: item.id, id },
  )
  return (worth ?? 0) + sumOf(postedFor(db, item, { id }), ({ cents }) => cents)
}

/**
 * Where an amount counts. First it takes back the opposite that the next count has: goods that this had found only because
 * the other had missed them were never gone. The rest counts where it did before. What a count had found and then gave way
 * to a bill only passes through, so it takes nothing back.
 */
function settleWith(change: { known: Posted[]; restCents: number }, { cents, ...where }: Posted): Posted[] {
  const sign = Math.sign(cents)
  let rest = Math.abs(cents)
  const back = change.known.flatMap((found) => {
    const part = Math.max(0, Math.min(rest, change.restCents * sign, found.cents * -sign))
    if (part === 0) return []
    found.cents += part * sign
    change.restCents -= part * sign
    rest -= part
    return { ...found, cents: part * sign }
  })
  return rest ? [...back, { ...where, cents: rest * sign }] : back
}
