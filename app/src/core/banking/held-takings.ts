/**
 * Takings that people have typed as money that waits to be banked, such as what was paid by card or with vouchers. The bank shows them
 * some days later, less a fee. What is left on that account beside customers' payments is the newest of them.
 */
import { today } from '../dates'
import type { AccountRow } from '../ledger/accounts'
import { type Books, rows } from '../ledger/books'
import { sumOf } from '../ledger/money'
import { accountIfAny } from '../ledger/own-accounts'
import { LAST_DATE } from '../ledger/ranges'
import { isReversed } from '../ledger/replacements'
import { balanceThrough } from '../ledger/totals'
import { depositCheck } from '../sales/undeposited'
import { mayPayTakings } from './belonging/belonging'
import { isNear } from './matching/kept-back'
import type { Movement } from './matching/movements'
import { payerOf, shareKept, type Taken } from './matching/takings'

interface HeldTakings extends Taken {
  /** The number of the account on which they wait. */
  code: string
}

/** Those that a row may have paid out, from the first account that has some. */
export function heldTakingsIn(db: Books, row: Movement): HeldTakings | null {
  if (row.accountType !== 'asset' || !mayPayTakings(row)) return null
  for (const account of placesToWait(db)) {
    const paid = paidOutFrom(db, account, row)
    const [first] = paid
    if (!first) continue
    const { day, name } = first
    const last = paid.at(-1)?.day ?? day
    const when = last > day ? `from ${day} to ${last}` : `of ${day}`
    return { day, name: `“${name}” ${when}`, amount: sumOf(paid, ({ amount }) => amount), code: account.code }
  }
  return null
}

/** The account for undeposited money, or one that somebody has made for what is on its way. No bank tells of these. */
function placesToWait(db: Books): AccountRow[] {
  const others = (['receivables', 'inventory'] as const).map((duty) => accountIfAny(db, duty)?.id)
  return rows<AccountRow>(
    db,
    `SELECT * FROM accounts a WHERE type = 'asset' AND cash_like = 0 AND archived_at IS NULL
       AND NOT EXISTS (SELECT 1 FROM bank_rows WHERE account_id = a.id) ORDER BY code`,
  ).filter(({ id }) => !others.includes(id))
}

/** None if the row comes from somebody else than those before. */
function paidOutFrom(db: Books, { id }: AccountRow, row: Movement): Taken[] {
  const isShared = id === accountIfAny(db, 'undeposited')?.id
  let left = isShared ? depositCheck(db, { asOf: today() }).difference : balanceThrough(db, id, LAST_DATE)
  if (left < row.amount) return []
  const before = takenFrom(db, row.accountId, id)
  const same = before.find((each) => payerOf(each) === payerOf(row))
  if (before.length && !same) return []
  const waiting = typedOn(db, id).filter(({ amount }) => {
    left -= amount
    return left >= 0
  })
  return theOldest(waiting.reverse(), row, same && same.taken > same.amount ? shareKept(same.taken, same) : undefined)
}

/** Those that have waited longest, as many as come to the row with the share that was kept before. */
function theOldest(waiting: Taken[], row: Movement, usual?: number): Taken[] {
  let sum = 0
  const able = waiting.flatMap(({ day, amount }, at) => {
    sum += amount
    return day <= row.date && isNear(sum, row)
      ? { to: at + 1, apart: usual === undefined ? 0 : Math.abs(shareKept(sum, row) - usual) }
      : []
  })
  const [best] = able.sort((one, other) => one.apart - other.apart)
  return waiting.slice(0, best?.to ?? 0)
}

/** What was typed there as income, the newest first. */
const typedOn = (db: Books, heldId: number): Taken[] =>
  rows(
    db,
    `SELECT e.entry_date AS day, e.memo AS name, l.debit_cents AS amount
     FROM journal_lines l JOIN journal_entries e ON e.id = l.entry_id
     WHERE l.account_id = ? AND debit_cents > 0 AND reverses_id IS NULL AND NOT ${isReversed('e')} AND EXISTS (
       SELECT 1 FROM journal_lines o JOIN accounts a ON a.id = o.account_id
       WHERE o.entry_id = e.id AND o.credit_cents > 0 AND a.type = 'revenue')
     ORDER BY l.dated DESC, l.id DESC LIMIT ${TYPED_READ}`,
    heldId,
  )

/** Some months of evenings. */
const TYPED_READ = 100

/** The newest rows of an account that were posted to the one where takings wait, with what they have taken off it. */
const takenFrom = (db: Books, accountId: number, heldId: number) =>
  rows<{ description: string; amount: number; taken: number }>(
    db,
    `SELECT description, amount_cents AS amount, l.credit_cents AS taken
     FROM journal_lines l JOIN journal_entries e ON e.id = l.entry_id JOIN bank_rows r ON r.entry_id = e.id
     WHERE l.account_id = @heldId AND credit_cents > 0 AND e.source = 'import' AND r.account_id = @accountId
     ORDER BY e.id DESC LIMIT 50`,
    { accountId, heldId },
  )
