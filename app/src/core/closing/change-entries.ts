/** The entries of a change file that are brought in, and what those take back. */
import { counted } from '../counted'
import { listFrom, wholeNumber } from '../input'
import { type Books, rows } from '../ledger/books'
import { getEntry } from '../ledger/journal'
import { CLOSING_ENTRIES } from '../ledger/totals'
import type { CopyOut } from './accountants-copy'
import type { ChangedEntry, ChangedLine, ChangeFile, EntryReference, SentChanges } from './change-file'

/** By their places in the file, which others name them by. */
export type IncomingEntries = ReadonlyMap<number, ChangedEntry>

/** All but those that are left out, and what hangs on them. */
export function incomingOf({ entries }: ChangeFile, { leaveOut }: SentChanges): IncomingEntries {
  const named = new Set(listFrom(leaveOut ?? [], 'What is left out is a list of entries, each by its copyId.', 0))
  const incoming = new Map<number, ChangedEntry>()
  const leftAlone = new Set<string>()
  for (const [place, entry] of entries.entries()) {
    const { copyId, reverses, replaces } = entry
    if (!named.has(copyId) && ![reverses, replaces].some((other) => leftAlone.has(nameOf(other)))) {
      incoming.set(place, entry)
      continue
    }
    leftAlone.add(nameOf({ within: place }))
    // Where nothing is taken back, nothing takes its place either: a correction comes whole, or not at all.
    if (reverses) leftAlone.add(nameOf(reverses))
  }
  return incoming
}

const nameOf = (other?: EntryReference | null): string => (other ? JSON.stringify(other) : '')

export interface Reversals {
  /** What is wrong with them, in sentences. */
  problems: string[]
  /** Those that take back what was taken back already, by their ids in the copy. */
  takenBackTwice: number[]
}

/** Each has to mirror an entry of the copy's own period that nobody else has taken back. */
export function checkReversals(db: Books, incoming: IncomingEntries, out: CopyOut): Reversals {
  const [problems, takenBackTwice, seen]: [string[], number[], Set<string>] = [[], [], new Set()]
  let altered = 0
  for (const { copyId, date, memo, lines, reverses, replaces } of incoming.values()) {
    const target = targetOf(db, incoming, reverses)
    const isOwn = [target, targetOf(db, incoming, replaces)].every((other) => !other || isOfCopy(other, out))
    if (!isOwn || (target && shapeOf(lines) !== target.mirror)) altered++
    else if (reverses && (target?.reversedBy || seen.has(nameOf(reverses)))) {
      const by = target?.reversedBy ? `here, by entry ${target.reversedBy}` : 'in the same file'
      problems.push(`"${memo}" of ${date} takes back what was taken back already ${by}. It would count twice.`)
      takenBackTwice.push(copyId)
    }
    if (reverses) seen.add(nameOf(reverses))
  }
  if (altered) {
    problems.push(
      `${counted(altered, 'entry takes', 'entries take')} back what no accountant's copy can take back like that, so the file has been altered.`,
    )
  }
  return { problems, takenBackTwice }
}

/** What an entry takes back, or stands in place of. */
interface Target {
  /** Its number here; null for one that arrives with it. */
  id: number | null
  date: string
  /** What takes it back looks like this. */
  mirror: string
  reversedBy: number | null
}

/** Null where these books have no such entry. */
function targetOf(db: Books, incoming: IncomingEntries, other?: EntryReference | null): Target | null {
  if (!other) return null
  if ('within' in other) {
    const entry = incoming.get(other.within)
    return entry ? { id: null, date: entry.date, mirror: mirrorOf(entry.lines), reversedBy: null } : null
  }
  const entry = getEntry(db, wholeNumber(other.existing) ?? 0)
  if (!entry) return null
  const lines = entry.lines.map(({ code, debit_cents: debit, credit_cents: credit }) => ({ code, debit, credit }))
  return { id: entry.id, date: entry.entry_date, mirror: mirrorOf(lines), reversedBy: entry.reversed_by }
}

const isOfCopy = ({ id, date }: Target, { dividingDate, highWater = 0 }: CopyOut): boolean =>
  id === null || (id <= highWater && date <= dividingDate)

type Amounts = Pick<ChangedLine, 'code'> & Partial<Pick<ChangedLine, 'debit' | 'credit'>>

const shapeOf = (lines: Amounts[]): string =>
  lines
    .map(({ code, debit = 0, credit = 0 }) => `${code} ${debit} ${credit}`)
    .sort()
    .join()

const mirrorOf = (lines: Amounts[]): string =>
  shapeOf(lines.map(({ code, debit, credit }) => ({ code, debit: credit, credit: debit })))

/** Whether an entry of a change file closes a year. One that is closed in the copy is closed here too. */
export const closesYear = ({ source, date }: ChangedEntry): boolean =>
  source === 'year_end' && String(date).endsWith('-12-31')

/** Those that have nothing to do with closing a year, nor with taking that back: what was earned is in them. */
export function tradingEntries(db: Books, incoming: IncomingEntries): ChangedEntry[] {
  const closing = new Set(
    rows<{ id: number }>(db, `${CLOSING_ENTRIES} SELECT id FROM closing`).map(({ id }) => nameOf({ existing: id })),
  )
  for (const [place, entry] of incoming) {
    if (closesYear(entry) || closing.has(nameOf(entry.reverses))) closing.add(nameOf({ within: place }))
  }
  return [...incoming].flatMap(([place, entry]) => (closing.has(nameOf({ within: place })) ? [] : entry))
}
