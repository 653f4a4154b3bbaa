/**
 * Takings that people have typed as money that waits to be banked, such as what was paid by card or with vouchers. The bank shows them
 * some days later, less a fee. What is left on that account beside customers' payments is the newest of them.
 */
import { today } from '../dates'
import { type Books, rows } from '../ledger/books'
import { sumOf } from '../ledger/money'
import { accountIfAny } from '../ledger/own-accounts'
import { isReversed } from '../ledger/replacements'
import { depositCheck } from '../sales/undeposited'
import { mayPayTakings } from './belonging/belonging'
import type { Movement } from './matching/movements'
import { paidOutAs, payerOf, shareKept, type Taken } from './matching/takings'

/** Those that a row may have paid out; null if it is none, or comes from somebody else than those before. */
export function heldTakingsIn(db: Books, row: Movement): Taken | null {
  const account = accountIfAny(db, 'undeposited')
  if (!account || row.accountType !== 'asset' || !mayPayTakings(row)) return null
  let { difference: left } = depositCheck(db, { asOf: today() })
  if (left < row.amount) return null
  const before = paidOutBefore(db, row.accountId, account.id)
  const same = before.find((each) => payerOf(each) === payerOf(row))
  if (before.length && !same) return null
  const waiting = typedOn(db, account.id)
    .filter(({ amount }) => {
      left -= amount
      return left >= 0
    })
    .reverse()
  const usual = same && same.taken > same.amount ? shareKept(same.taken, same) : undefined
  const paid = paidOutAs(waiting, row, usual)
  const [first] = paid
  if (!first) return null
  const { day, name } = first
  const last = paid.at(-1)?.day ?? day
  const when = last > day ? `from ${day} to ${last}` : `of ${day}`
  return { day, name: `“${name}” ${when}`, amount: sumOf(paid, ({ amount }) => amount) }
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
const paidOutBefore = (db: Books, accountId: number, heldId: number) =>
  rows<{ description: string; amount: number; taken: number }>(
    db,
    `SELECT description, amount_cents AS amount, l.credit_cents AS taken
     FROM journal_lines l JOIN journal_entries e ON e.id = l.entry_id JOIN bank_rows r ON r.entry_id = e.id
     WHERE l.account_id = @heldId AND credit_cents > 0 AND e.source = 'import' AND r.account_id = @accountId
     ORDER BY e.id DESC LIMIT 50`,
    { accountId, heldId },
  )
