/** Looks at what has come back from an accountant's copy, before any of it is brought into the books. */
import { counted } from '../counted'
import { compareDates } from '../dates'
import { type AccountType, everyAccount, isIncome } from '../ledger/accounts'
import type { Books } from '../ledger/books'
import { sumOf } from '../ledger/money'
import { copyOut } from './accountants-copy'
import { type ChangedEntry, type ChangedLine, type ChangeFile, readChanges, type SentChanges } from './change-file'

export interface ChangeInspection extends Pick<ChangeFile, 'changeId' | 'token' | 'dividingDate' | 'exportedAt'> {
  entries: number
  debits: number
  credits: number
  dates: { from: string | null; to: string | null }
  /** Why it cannot be brought in, in sentences. */
  problems: string[]
  importable: boolean
  data: ChangeFile
}

export function inspectChanges(db: Books, sent: SentChanges): ChangeInspection {
  const data = readChanges(sent)
  const { changeId, token, dividingDate, exportedAt, entries } = data
  const dates = entries.map(({ date }) => date).sort(compareDates)
  const problems = problemsOf(db, data)
  return {
    ...{ changeId, token, dividingDate, exportedAt, entries: entries.length, ...totalsOf(linesOf(data)) },
    dates: { from: dates[0] ?? null, to: dates.at(-1) ?? null },
    problems,
    importable: problems.length === 0,
    data,
  }
}

const linesOf = ({ entries }: ChangeFile): ChangedLine[] => entries.flatMap(({ lines }) => lines)

const totalsOf = (lines: Partial<ChangedLine>[]) => ({
  debits: sumOf(lines, ({ debit = 0 }) => debit),
  credits: sumOf(lines, ({ credit = 0 }) => credit),
})

function problemsOf(db: Books, data: ChangeFile): string[] {
  const problems: string[] = []
  const out = copyOut(db)
  if (!out) problems.push("No accountant's copy is out from this company file.")
  else if (data.token !== out.token) {
    problems.push(
      'That change file was cut from a different company file. The copy this company gave out has a different token.',
    )
  }
  const known = new Set(everyAccount(db).map(({ code }) => code))
  const missing = codesIn(linesOf(data)).filter((code) => !known.has(code))
  if (missing.length) problems.push(`These accounts are not in this company file: ${missing.join(', ')}`)
  const { debits, credits } = totalsOf(linesOf(data))
  if (debits !== credits) problems.push(`The change set does not balance: debits ${debits}, credits ${credits}`)
  const late = lateEntries(db, data).length
  if (late) {
    problems.push(
      `${counted(late, 'entry is', 'entries are')} dated after the dividing date. An accountant's copy cannot post those, so the file has been altered.`,
    )
  }
  return problems
}

/** The entries that the copy could not have posted. */
export function lateEntries(db: Books, { entries }: ChangeFile): ChangedEntry[] {
  const out = copyOut(db)
  return out ? entries.filter(({ date }) => date > out.dividingDate) : []
}

const codesIn = (lines: ChangedLine[]): string[] => [...new Set(lines.map(({ code }) => String(code)))]

export interface ChangeReview extends ChangeInspection {
  /** What the changes come to on each account. */
  accounts: { code: string; name: string; type: AccountType | null; debit: number; credit: number }[]
  /** How much more the period has earned with them. */
  profitEffectCents: number
  entriesByDate: { date: string; memo: string; amount: number; lines: ChangedLine[] }[]
}

export function reviewChanges(db: Books, sent: SentChanges): ChangeReview {
  const inspection = inspectChanges(db, sent)
  const lines = linesOf(inspection.data)
  const known = new Map(everyAccount(db).map((account) => [account.code, account]))
  const accounts = codesIn(lines)
    .sort()
    .map((code) => {
      const { name = '(not in this company file)', type = null } = known.get(code) ?? {}
      const { debits: debit, credits: credit } = totalsOf(lines.filter((line) => String(line.code) === code))
      return { code, name, type, debit, credit }
    })
  const earned = accounts.filter(isIncome)
  return {
    ...inspection,
    accounts,
    profitEffectCents: sumOf(earned, ({ debit, credit }) => credit - debit),
    entriesByDate: inspection.data.entries
      .map(({ date, memo, lines }) => ({ date, memo, amount: totalsOf(lines).debits, lines }))
      .sort((one, other) => compareDates(one.date, other.date)),
  }
}
