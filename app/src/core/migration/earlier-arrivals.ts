/**
 * Companies that came over before the program asked which account does what. Until then it posted to whatever account bore
 * the usual number. Their accounts are matched once, when the company opens, and the owner is told what is different.
 */
import { parsed } from '../input'
import { OPENING_MEMO } from '../ledger/account-changing'
import { type AccountRow, accountByCode, listAccounts } from '../ledger/accounts'
import { type Books, getMeta, rows, setMeta, update, value } from '../ledger/books'
import type { Source } from '../ledger/journal'
import { codeFor, codeIfAny, setDuties } from '../ledger/own-accounts'
import { type Purpose, USUAL, usualAccount } from '../ledger/seed-coa'
import { dutiesIn } from './duties'

/** Something that another account does from now on. */
export interface MovedDuty {
  purpose: Purpose
  before: Pick<AccountRow, 'id' | 'code' | 'name'>
  /** The name alone where it is made once it is needed. */
  now: Pick<AccountRow, 'name'> & { code: string | null }
  /** Cents that the program has posted to the account before for this, as debits less credits. */
  posted: number
}

/** The setting that says that a company has been looked at, and holds what its owner is still to be told. */
const TOLD = 'moved_duties'

export const movedDuties = (db: Books): MovedDuty[] => (parsed(getMeta(db, TOLD) ?? '') as MovedDuty[]) ?? []

/** Whoever has read them is not told again. */
export function forgetMovedDuties(db: Books): true {
  setMeta(db, TOLD, '[]')
  return true
}

export function matchEarlierArrival(db: Books): void {
  if (getMeta(db, TOLD) !== null) return
  setMeta(db, TOLD, JSON.stringify(hasArrived(db) ? match(db) : []))
}

const hasArrived = (db: Books): boolean =>
  value(db, "SELECT 1 FROM journal_entries WHERE source = 'import' AND memo LIKE ? || '%' LIMIT 1", OPENING_MEMO) !==
  null

function match(db: Books): MovedDuty[] {
  const accounts = listAccounts(db)
  const duties = dutiesIn(accounts.map(({ cash_like, ...account }) => ({ ...account, cashLike: cash_like === 1 })))
  setDuties(db, duties)
  return (Object.keys(duties) as Purpose[]).flatMap((purpose): MovedDuty[] => {
    const before = accountByCode(db, USUAL[purpose])
    if (!before || before.code === duties[purpose]) return []
    followTo(db, purpose, before)
    const { id, code, name } = before
    const now = accountByCode(db, codeIfAny(db, purpose))
    return [
      {
        purpose,
        before: { id, code, name },
        now: { code: now?.code ?? null, name: now?.name ?? usualAccount(purpose).name },
        posted: postedFor(db, purpose, id),
      },
    ]
  })
}

/** Who and what is recorded with an account that was proposed for its number alone, and costs something there. */
const RECORDED: Partial<Record<Purpose, { table: string; column: string; found: string }>> = {
  wages: {
    table: 'workers',
    column: 'expense_account_id',
    found: "SELECT id FROM workers WHERE kind = 'employee' AND expense_account_id = ?",
  },
  subcontractors: {
    table: 'workers',
    column: 'expense_account_id',
    found: "SELECT id FROM workers WHERE kind = 'contractor' AND expense_account_id = ?",
  },
  bankCharges: {
    table: 'card_links',
    column: 'fee_account_id',
    found: 'SELECT id FROM card_links WHERE fee_account_id = ?',
  },
}

/** They go along to the new account. Assets and goods stay: what they are worth is on the old one. */
function followTo(db: Books, purpose: Purpose, before: AccountRow): void {
  const recorded = RECORDED[purpose]
  const found = recorded ? rows<{ id: number }>(db, recorded.found, before.id) : []
  if (!recorded || found.length === 0) return
  const now = accountByCode(db, codeFor(db, purpose))
  for (const { id } of found) update(db, recorded.table, id, { [recorded.column]: now?.id ?? null })
}

/** The entries that post to an account for its number alone. */
const SOURCES: Partial<Record<Purpose, Source[]>> = {
  salesTax: ['invoice', 'credit_memo'],
  payrollLiabilities: ['payroll'],
  payrollTaxes: ['payroll'],
  wages: ['payroll'],
  subcontractors: ['payroll'],
  retainedEarnings: ['year_end'],
  otherIncome: ['disposal'],
  badDebts: ['writeoff'],
}

const postedFor = (db: Books, purpose: Purpose, accountId: number): number =>
  value(
    db,
    `SELECT SUM(debit_cents - credit_cents) FROM journal_lines l JOIN journal_entries e ON e.id = l.entry_id
       LEFT JOIN journal_entries reversed ON reversed.id = e.reverses_id
     WHERE account_id = ? AND IFNULL(reversed.source, e.source) IN (SELECT value FROM json_each(?))`,
    accountId,
    JSON.stringify(SOURCES[purpose] ?? []),
  ) ?? 0
