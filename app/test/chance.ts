/** Chance, and what the random days of every room are made with. */
import { addDays } from '../src/core/dates'
import { type Books, rows } from '../src/core/ledger/books'
import { tagToClass } from '../src/core/ledger/tagging'

export const FIRST_DAY = '2025-01-01'
const DAYS = 400
export const LAST_DAY = addDays(FIRST_DAY, DAYS) as string
export const ITEMS = ['BOLT', 'NUT', 'OIL', 'KIT']

/** The same company for the same seed. */
export function chance(seed: number) {
  let state = seed
  const below = (limit: number) => {
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0
    return Math.floor((state / 2 ** 32) * limit)
  }
  return {
    below,
    pick: <T>(from: readonly T[]) => from[below(from.length)] as T,
    day: () => addDays(FIRST_DAY, below(DAYS)) as string,
    some: <T>(make: () => T) => Array.from({ length: 1 + below(3) }, make),
  }
}
export type Chance = ReturnType<typeof chance>

/** What a room brings to the random days of a company. */
export interface RoomDays {
  /** Makes the people and things that its days are about. */
  furnish?(db: Books): void
  happenings: Record<string, Happening>
  /** Queries that count what a refusal may not change. Drafts are no part of the books. */
  counts: string[]
  /** For each account or report, what its documents say it holds at a date, and what the ledger says. */
  tieBacks: Record<string, (db: Books, asOf: string) => [documents: unknown, ledger: unknown]>
}

export interface Happening {
  /** How often it happens, beside the others. */
  often: number
  happen(db: Books, by: Chance): void
  /** Words of the refusals that it sometimes earns. Any other is a fault of the program. */
  earns?: string[]
}

/** What whoever posts, or takes something back, may be told. */
export const POSTING = ['closed through', 'account is archived', 'so it cannot be voided on']

/** One of the latest documents in a state; 0 when there is none. */
export const anyId = (db: Books, { pick }: Chance, table: string, status: string): number =>
  pick(rows<{ id: number }>(db, `SELECT id FROM ${table} WHERE status = ? ORDER BY id DESC LIMIT 30`, status))?.id ?? 0

/** All of an amount, a part of it, or more than there is. */
export const anyPartOf = (amount: number, by: Chance): number => by.pick([amount, 1 + by.below(amount), amount + 1])

/** Puts a draft, and some of its lines, down to a class. */
export function classify(db: Books, by: Chance, table: string, id: number, owner: string, lines: string): void {
  tagToClass(db, { table, id, classId: by.pick([null, 1, 2]) })
  for (const line of rows<{ id: number }>(db, `SELECT id FROM ${lines} WHERE ${owner} = ?`, id)) {
    tagToClass(db, { table: lines, id: line.id, classId: by.pick([null, null, 1, 2]) })
  }
}
