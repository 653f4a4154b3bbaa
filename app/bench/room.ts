/** What a room brings to the measurement: what ten years have left in it, and what it then has to do quickly. */
import type Database from 'better-sqlite3'
import type { OperationName, Payload } from '../src/api'
import type { Books } from '../src/core/ledger/books'
import type { Limit, Task } from './measure'

export interface Room {
  /** Makes the people and things that the years are about. */
  furnish?(db: Books): void
  /** Writes down what the years have brought. The journal, the invoices and the bills are there by then. */
  live?(db: Books): void
  /** Looks back on all that was posted, as people do at the end of a period. */
  settle?(db: Books): void
  /** What its screens, lists and reports ask the engine for. */
  readings: Readings
  /** Its imports and exports, and whatever else takes long. Somebody posts entries meanwhile. */
  works?(at: Place): Task[]
}

export type Readings = { [Name in OperationName]?: Reading<Payload<Name>> }

/** A report over all the years is read beside the books: it may take a moment, in which nobody else waits. */
export const A_MOMENT: Limit = { ms: 1000 }

export interface Reading<Asked> {
  payload?: Asked
  /** The statement that it cannot do without. */
  bound?: string
  /** Unless it says otherwise, it leaves the window enough of the time in which a screen is drawn. */
  atMost?: Limit
}

/** Where the works of a room are done. */
export interface Place {
  ask(operation: OperationName, payload?: object): Promise<unknown>
  /** The company's file, without the program. */
  bare: Database.Database
  /** A folder that is thrown away afterwards. */
  folder: string
  /** What the person chooses when next asked for a file or a folder. */
  choose(path: string): void
}

/** A statement, and nothing else. */
export function bareWork(bare: Database.Database, sql: string): Task['bound'] {
  const statement = bare.prepare(sql)
  return { what: sql.replace(/\s+/g, ' '), work: () => statement.all() }
}
