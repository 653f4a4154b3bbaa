/** What happens in a company, left to chance: for tests that hold its books against themselves. */
import { type Books, row } from '../src/core/ledger/books'
import type { Happening, RoomDays } from './chance'
import * as named from './rooms'

const rooms: RoomDays[] = Object.values(named)

export function furnish(db: Books): void {
  for (const room of rooms) room.furnish?.(db)
}

export const happenings: Record<string, Happening> = Object.assign({}, ...rooms.map((room) => room.happenings))

/** The names of what happens, each as often as it does. */
export const calendar = Object.entries(happenings).flatMap(([name, { often }]) => Array<string>(often).fill(name))

/** Whether something that was refused has earned it. Any other refusal is a fault of the program. */
export const isEarned = (name: string, refusal: unknown): boolean =>
  Boolean(happenings[name]?.earns?.some((words) => String(refusal).includes(words)))

/** What a refusal may not change. */
export const booksAsTheyStand = (db: Books) =>
  row(db, `SELECT ${rooms.flatMap(({ counts }) => counts).map((count) => `(${count}) AS "${count}"`)}`)

/** Every sub-ledger that does not tie to its account at a date, in words. Some may be left out by their names. */
export const disagreements = (db: Books, asOf: string, leftOut: string[] = []): string[] =>
  rooms
    .flatMap(({ tieBacks }) => Object.entries(tieBacks))
    .filter(([name]) => !leftOut.includes(name))
    .flatMap(([name, sumsOf]) => {
      const [documents, ledger] = sumsOf(db, asOf).map((sum) => JSON.stringify(sum))
      return documents === ledger ? [] : `${name} at ${asOf}: documents ${documents}, ledger ${ledger}`
    })
