/**
 * What the owner has posted about the accountant's period while the copy was out. Both can have posted the same: if the
 * period was re-opened, for example from one row of the bank. As long as it is closed, the owner still takes back what is
 * in it, or depreciates for it, on a later day, and enters the bill that the accountant has accrued.
 */
import { groupedBy } from '../../grouping'
import { type Books, rows } from '../../ledger/books'
import { existingEntry } from '../../ledger/journal'
import { sumOf } from '../../ledger/money'
import { isReversed } from '../../ledger/replacements'
import type { Source } from '../../ledger/sources'
import { entriesLike } from '../../ledger/warnings'
import { copyOut } from './accountants-copy'
import type { ChangedEntry } from './change-file'

export interface PostedMeanwhile {
  id: number
  date: string
  memo: string
  source: string
  amount: number
  /** The entries from the copy that look like the same, by their ids there. */
  sameAs: number[]
  /** Whether it is dated after that period. If it is the same, theirs counts in the right one. What was voided stays so. */
  isLater: boolean
}

export function postedMeanwhile(db: Books, incoming: ChangedEntry[]): PostedMeanwhile[] {
  const { highWater = 0, dividingDate = '' } = copyOut(db) ?? {}
  // What only corrects an entry is no news to the owner.
  const theirs = incoming.filter(({ reverses, replaces }) => !reverses && !replaces)
  const alike = theirs.map((entry) => ({
    copyId: entry.copyId,
    // What the owner has dated later is of the next period, unless it is just that.
    like: new Set(
      entriesLike(db, entry).flatMap(({ id, entry_date }) =>
        entry_date <= dividingDate || linesOf(db, id) === sidesOf(entry.lines) ? id : [],
      ),
    ),
  }))
  const own = rows<Omit<PostedMeanwhile, 'sameAs' | 'isLater'>>(
    db,
    `SELECT e.id, e.entry_date AS date, e.memo, e.source,
       (SELECT SUM(debit_cents) FROM journal_lines WHERE entry_id = e.id) AS amount
     FROM journal_entries e
     WHERE e.id > @highWater AND NOT ${isReversed('e')} AND (
       e.reverses_id IS NULL AND e.entry_date <= @dividingDate
       OR e.id IN (SELECT value FROM json_each(@alike))
       OR EXISTS (SELECT 1 FROM journal_entries
                  WHERE id = e.reverses_id AND id <= @highWater AND entry_date <= @dividingDate)
       OR EXISTS (SELECT 1 FROM depreciation_posts WHERE entry_id = e.id AND period_end <= @dividingDate))
     ORDER BY e.entry_date, e.id`,
    { highWater, dividingDate, alike: JSON.stringify(alike.flatMap(({ like }) => [...like])) },
  )
  const isCharge = ({ source }: Pick<PostedMeanwhile, 'source'>) => source === 'depreciation'
  const charged = chargedAsMuch(
    db,
    theirs,
    sumOf(own.filter(isCharge), ({ amount }) => amount),
  )
  const bySides = groupedBy(theirs, ({ lines }) => sidesOf(lines))
  return own.map((entry) => {
    const isReversal = entry.source === ('reversal' satisfies Source)
    const same = isReversal
      ? (bySides.get(linesOf(db, entry.id)) ?? []).map(({ copyId }) => copyId)
      : alike.filter(({ like }) => like.has(entry.id)).map(({ copyId }) => copyId)
    return {
      ...entry,
      sameAs: isCharge(entry) && !same.length ? charged : same,
      isLater: !isReversal && entry.date > dividingDate,
    }
  })
}

/** The amounts of some lines by their accounts, to be compared. */
const sidesOf = (lines: Pick<ChangedEntry['lines'][number], 'code' | 'debit' | 'credit'>[]): string =>
  lines
    .map(({ code, debit, credit }) => `${code} ${debit - credit}`)
    .sort()
    .join()

const linesOf = (db: Books, id: number): string =>
  sidesOf(
    existingEntry(db, id).lines.map(({ code, debit_cents: debit, credit_cents: credit }) => ({ code, debit, credit })),
  )

/**
 * The accountant's depreciation, if it comes to as much as the owner's. One of them may have posted it in one sum, and the
 * other for each asset and month.
 */
function chargedAsMuch(db: Books, theirs: ChangedEntry[], amount: number): number[] {
  const accounts = rows<{ code: string }>(
    db,
    'SELECT code FROM accounts WHERE id IN (SELECT expense_account_id FROM fixed_assets)',
  ).map(({ code }) => code)
  const charged = theirs.flatMap(({ copyId, lines }) => {
    const cents = sumOf(lines, ({ code, debit, credit }) => (accounts.includes(code) ? debit - credit : 0))
    return cents > 0 ? { copyId, cents } : []
  })
  return sumOf(charged, ({ cents }) => cents) === amount ? charged.map(({ copyId }) => copyId) : []
}
