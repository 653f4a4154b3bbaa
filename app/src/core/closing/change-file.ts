/** The change file: the entries that were posted in an accountant's copy, as it sends them back to the owner. */
import { existsSync } from 'node:fs'
import { shaOfText } from '../fingerprint'
import { replaceFileSync } from '../folder/files'
import { type Books, rows } from '../ledger/books'
import type { EntryRow } from '../ledger/journal'
import { readChosenFile } from '../text-file'
import { type Cut, copyMark } from './accountants-copy'

const KIND = 'orvane-accountant-changes'
const VERSION = 1

/** Accounts and classes travel by their codes: their ids may differ. */
export interface ChangedLine {
  code: string
  debit: number
  credit: number
  memo: string
  /** Only where the line has a class. */
  classCode?: string
}

/** An entry that both files have, by its id, or one of the change file, by its place in it. */
export type EntryReference = { existing: number } | { within: number }

export interface ChangedEntry {
  /** Its id in the copy. */
  copyId: number
  date: string
  memo: string
  source: string
  reverses: EntryReference | null
  /** What it stands in place of. A file of an older program says nothing of that. */
  replaces?: EntryReference | null
  lines: ChangedLine[]
}

export interface ChangeFile {
  kind: typeof KIND
  version: typeof VERSION
  token: string
  dividingDate: string
  copyCreatedAt: string
  exportedAt: string
  highWater: number
  entries: ChangedEntry[]
  /** Another one whenever the entries differ. */
  changeId: string
}

/** Makes the change file of a copy, and writes it when a path is given. It can be made as often as wanted. */
export function exportChanges(db: Books, { path = null }: { path?: string | null } = {}) {
  const copy = copyMark(db)
  if (!copy) throw new Error("This is not an accountant's copy, so there are no changes to send back")
  const payload = changeFileOf(db, copy)
  const json = `${JSON.stringify(payload, null, 2)}\n`
  if (path) {
    if (existsSync(path)) throw new Error(`There is already a file at ${path}`)
    replaceFileSync(path, Buffer.from(json))
  }
  return { payload, json, path, entries: payload.entries.length, changeId: payload.changeId }
}

function changeFileOf(db: Books, { token, dividingDate, createdAt, highWater = 0 }: Cut): ChangeFile {
  const entries = entriesSince(db, highWater)
  return {
    kind: KIND,
    version: VERSION,
    token,
    dividingDate,
    copyCreatedAt: createdAt,
    exportedAt: new Date().toISOString(),
    highWater,
    entries,
    changeId: shaOfText(JSON.stringify({ t: token, e: entries })).slice(0, 32),
  }
}

function entriesSince(db: Books, highWater: number): ChangedEntry[] {
  const entries = rows<EntryRow>(db, 'SELECT * FROM journal_entries WHERE id > ? ORDER BY id', highWater)
  const placeOf = new Map(entries.map(({ id }, place) => [id, place]))
  const referTo = (id: number | null): EntryReference | null => {
    if (id === null) return null
    const within = placeOf.get(id)
    return within === undefined ? { existing: id } : { within }
  }
  return entries.map(({ id, entry_date, memo, source, reverses_id, replaces }) => ({
    copyId: id,
    date: entry_date,
    memo,
    source,
    reverses: referTo(reverses_id),
    replaces: referTo(replaces),
    lines: linesOf(db, id),
  }))
}

const linesOf = (db: Books, entryId: number): ChangedLine[] =>
  rows<ChangedLine & { classCode: string | null }>(
    db,
    `SELECT a.code, debit_cents AS debit, credit_cents AS credit, memo, c.code AS classCode
     FROM journal_lines l JOIN accounts a ON a.id = account_id LEFT JOIN classes c ON c.id = class_id
     WHERE entry_id = ? ORDER BY l.id`,
    entryId,
  ).map(({ classCode, ...line }) => (classCode === null ? line : { ...line, classCode }))

/** A change file that has come back: already read, or still to be read from the disk. */
export interface SentChanges {
  path?: string | null
  payload?: ChangeFile | null
  /** The entries that stay behind, by their ids in the copy. What reverses one of them stays behind too. */
  leaveOut?: number[] | null
}

export function readChanges({ path, payload }: SentChanges): ChangeFile {
  const file: ChangeFile | null = payload ?? JSON.parse(readChosenFile(path).toString())
  if (file?.kind !== KIND) throw new Error('That is not a Orvane accountant change file')
  if (Number(file.version) !== VERSION) {
    throw new Error(`That change file is version ${file.version}; this program reads version ${VERSION}`)
  }
  const isWhole = (entry?: ChangedEntry) =>
    Array.isArray(entry?.lines) &&
    [entry.reverses, entry.replaces].every((other) => typeof (other ?? null) === 'object')
  if (!Array.isArray(file.entries) || !file.entries.every(isWhole)) {
    throw new Error('That change file is damaged. Ask for it to be sent once more.')
  }
  return file
}
