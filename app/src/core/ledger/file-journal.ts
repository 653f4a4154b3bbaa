/**
 * The journal beside a company file, where SQLite keeps the latest changes until they stand in the file itself.
 *
 * It is worth nothing without the very file that it continues: played into another one, such as a backup put in the place
 * after a crash, it destroys both. So the file bears a mark. Every journal brings it a new one and names the one before,
 * and a file that bears neither is not its own.
 */
import { randomInt } from 'node:crypto'
import {
  closeSync,
  constants,
  copyFileSync,
  fstatSync,
  openSync,
  readSync,
  rmSync,
  type Stats,
  statSync,
  truncateSync,
} from 'node:fs'
import { dirname, join } from 'node:path'
import Database from 'better-sqlite3'
import { moveIntoPlace } from '../moving'
import { checkOrdinary } from '../ordinary-files'
import type { Books } from './books'

/** How long changes may stay in the journal that come right after another one, and how many at most. */
const MOMENT_MS = 100
const CHANGES_MAX = 100

export interface FileJournal {
  /** Whether it holds something that does not stand in the file yet. */
  isAhead: boolean
  /** Whether there is nothing in it at all. */
  isEmpty: boolean
  /** Runs until it is emptied again. */
  next: NodeJS.Timeout | null
  changes: number
  /** The company file, to look at beside SQLite. */
  file: number | null
  /** How it was when this program had last written to it. */
  written: Stats | null
  /** What a journal of other books, which lay beside the file when it was opened, is called since then. */
  setAside: string | null
}

/** The journal of a file that is about to be opened. */
export function journalFor(file: string): FileJournal {
  checkBooksFiles(file)
  // SQLite takes an empty file for a new one, and books that somebody has cut off would begin again from nothing.
  if (exists(file) && markOf(file) === null) throw new Database.SqliteError('No company file', 'SQLITE_NOTADB')
  const setAside = setForeignJournalAside(file)
  return { isAhead: true, isEmpty: false, next: null, changes: 0, file: null, written: null, setAside }
}

/** Refuses a company file beside which something lies that SQLite would open, and that is no ordinary file. */
export function checkBooksFiles(file: string): void {
  // Its shared memory, `-shm`, SQLite itself makes anew or goes without.
  for (const ending of ['', '-wal', '-journal']) checkOrdinary(`${file}${ending}`)
}

export const journalOf = (file: string): string => `${file}-wal`

/** The new mark and the one before stand in a file's first page, in two numbers that SQLite leaves to the program. */
const MARK = { name: 'user_version', at: 60 }
const MARK_BEFORE = { name: 'application_id', at: 68 }

/** Belongs to every change, before it is complete: the first one in a journal gives the file its new mark. */
export function markJournal(db: Books): void {
  if (!db.memory && !db.journal.isAhead) markAnew(db)
}

/** Gives a file a mark that no other has. */
export function markAnew(db: Database.Database): void {
  db.pragma(`${MARK_BEFORE.name} = ${db.pragma(MARK.name, { simple: true })}`)
  db.pragma(`${MARK.name} = ${randomInt(1, 2 ** 31)}`)
}

/**
 * Follows every change. The first one after a pause goes into the file at once, so that no copy which somebody made in
 * the pause bears the file's mark any more. Those at its heels go there together, a moment later.
 */
export function emptySoon(db: Books): void {
  const { journal } = db
  journal.isAhead = true
  journal.isEmpty = false
  if (db.memory) return
  if (!journal.next) {
    emptyJournal(db)
    emptyLater(db)
  } else if (++journal.changes % CHANGES_MAX === 0) {
    // It is not cut: SQLite begins again at its beginning, and writes there faster than at an end.
    emptyJournal(db, 'PASSIVE')
  }
}

function emptyLater(db: Books): void {
  db.journal.next = setTimeout(() => {
    db.journal.next = null
    emptyJournal(db)
    if (db.open && !db.journal.isEmpty) emptyLater(db)
  }, MOMENT_MS).unref()
}

/** Writes into the file what the journal holds. What cannot be written there now stays for the next time. */
export function emptyJournal(db: Books, how: 'TRUNCATE' | 'PASSIVE' = 'TRUNCATE'): void {
  const { journal } = db
  if (!db.open || journal.isEmpty || journal.file === null) return
  const patienceMs = db.pragma('busy_timeout', { simple: true })
  try {
    if (isOverwritten(db)) return
    // Whoever reads the file with another program does not keep this one waiting.
    db.pragma('busy_timeout = 0')
    const [{ busy, log, checkpointed }] = db.pragma(`wal_checkpoint(${how})`) as [Record<string, number>]
    journal.isAhead = busy !== 0 || log !== checkpointed
    journal.isEmpty = !journal.isAhead && how === 'TRUNCATE'
    journal.written = fstatSync(journal.file)
  } catch {
    // The disk is full, or gone.
  } finally {
    db.pragma(`busy_timeout = ${patienceMs}`)
  }
}

/**
 * Whether somebody has written another file over this one while it is open. SQLite never looks. Whoever knows already how
 * the file is now may say so.
 */
export function isOverwritten(db: Books, known?: Stats | null): boolean {
  const { journal } = db
  const { file, written } = journal
  if (file === null || !written) return false
  const found = known ?? fstatSync(file)
  if (found.size === written.size && found.mtimeMs === written.mtimeMs) return false
  if (!marksOf(db).includes(markIn(file))) return true
  // Another program on this computer has emptied the journal that both write to.
  journal.written = found
  return false
}

/** The marks that the file can bear now, as SQLite still knows them. */
function marksOf(db: Books): unknown[] {
  const possible = db.journal.isAhead ? [MARK, MARK_BEFORE] : [MARK]
  try {
    return possible.map(({ name }) => db.pragma(name, { simple: true }))
  } catch {
    // It stumbles over a file that is shorter than its own.
    return []
  }
}

/** Closes books as a crash would. SQLite itself would write the journal into whatever lies there by now. */
export function closeAsTheyAre(db: Books): void {
  if (!db.journal.isAhead) return void db.close()
  const journal = journalOf(db.name)
  const kept = `${journal}.kept`
  // A link that somebody has left by that name would lead anywhere.
  rmSync(kept, { force: true })
  copyFileSync(journal, kept, constants.COPYFILE_EXCL)
  truncateSync(journal)
  db.close()
  moveIntoPlace(kept, journal)
}

/** Takes away a journal that does not continue the file beside it, and gives the name that it has by now. */
function setForeignJournalAside(file: string): string | null {
  const journal = journalOf(file)
  const marks = marksIn(journal)
  const mark = markOf(file)
  // Another program that has written to the file leaves a journal without marks: there is nothing to hold against it.
  if (!marks.length || (mark !== null && marks.includes(mark))) return null
  const time = new Date().toISOString().slice(0, -1).replace('T', ' ').replaceAll(':', '.')
  const name = `Changes to other books ${time}.wal`
  moveIntoPlace(journal, join(dirname(file), name))
  return name
}

/** The mark that a company file bears; null when there is no such file, or something else in its place. */
export const markOf = (path: string): number | null => reading(path, markIn)

function markIn(file: number): number | null {
  const page = bytesAt(file, 0, 100)
  return page.toString('latin1', 0, 15) === 'SQLite format 3' ? page.readInt32BE(MARK.at) : null
}

/** What tells a journal from every other that this file had or will have; null when there is nothing in it. */
export const saltsOf = (journal: string): string | null =>
  reading(journal, (file) => bytesAt(file, 0, 24).toString('hex', 16) || null)

function bytesAt(file: number, at: number, length: number): Buffer {
  const bytes = Buffer.alloc(length)
  return bytes.subarray(0, readSync(file, bytes, 0, length, at))
}

/** Fails when nobody can tell: a file that is taken for none would be given up. */
const exists = (path: string): boolean => statSync(path, { throwIfNoEntry: false }) !== undefined

/** Null when there is no such file. */
function reading<Found>(path: string, read: (file: number) => Found): Found | null {
  if (!exists(path)) return null
  const file = openSync(path, 'r')
  try {
    return read(file)
  } finally {
    closeSync(file)
  }
}

/** Every mark in a journal: behind its head stand the changed pages, each with a head of its own. */
function marksIn(journal: string): number[] {
  const salts = saltsOf(journal)
  if (!salts) return []
  const marks: number[] = []
  // Piece by piece: after a crash it may be longer than there is memory.
  reading(journal, (file) => {
    const { size } = fstatSync(file)
    const [headBytes, pageHeadBytes, pageBytes] = [32, 24, bytesAt(file, 8, 4).readUInt32BE()]
    for (let at = headBytes; at + pageHeadBytes + pageBytes <= size; at += pageHeadBytes + pageBytes) {
      const bytes = bytesAt(file, at, pageHeadBytes + 100)
      const page = bytes.readUInt32BE()
      // What follows was left by an earlier journal, or never written.
      if (page === 0 || bytes.toString('hex', 8, 16) !== salts) break
      if (page !== 1) continue
      marks.push(...[MARK, MARK_BEFORE].map((mark) => bytes.readInt32BE(pageHeadBytes + mark.at)))
    }
  })
  return marks
}
