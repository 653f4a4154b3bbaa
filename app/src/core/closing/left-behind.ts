/** Finds what in the owner's books will not follow the accountant's corrections. */
import { accountByCode } from '../ledger/accounts'
import type { Books } from '../ledger/books'
import { type DraftCorrection, type StaysBehind, staysBehind } from '../ledger/schema'
import type { IncomingEntries } from './change-entries'
import type { ChangedEntry, ChangedLine } from './change-file'

/** What is said for each entry of these books that is reversed, by the lines that come in its place, if there are any. */
export function leftBehind(db: Books, incoming: IncomingEntries): StaysBehind[] {
  const successors = new Map([...incoming].map(([place, entry]) => [JSON.stringify(entry.replaces), { place, entry }]))
  const linesAfter = (other: ChangedEntry['replaces']): ChangedLine[] | null => {
    const next = successors.get(JSON.stringify(other))
    return next ? (linesAfter({ within: next.place }) ?? next.entry.lines) : null
  }
  return [...incoming.values()].flatMap(({ reverses }) =>
    reverses && 'existing' in reverses
      ? staysBehind(db, reverses.existing, { lines: (linesAfter(reverses) ?? []).map((line) => asPosted(db, line)) })
      : [],
  )
}

const asPosted = (db: Books, { code, debit, credit }: ChangedLine): DraftCorrection['lines'][number] => ({
  account_id: accountByCode(db, code)?.id ?? 0,
  debit_cents: debit,
  credit_cents: credit,
})
