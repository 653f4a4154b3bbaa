/** Takes accounts out of use, and back into it. */
import { now } from '../dates'
import { usesOf } from './account-uses'
import { accountById, isNamed } from './accounts'
import { type Books, change, update, value } from './books'
import { dutiesOf, isSettled } from './own-accounts'

/** Refuses an account that the program itself posts to: without it, no invoice with tax could be issued, for example. */
export function checkNotNeeded(db: Books, id: number): void {
  const account = accountById(db, id)
  const duties = account ? dutiesOf(db, account) : []
  if (!account || !duties.length) return
  const named = `${account.code} ${account.name}`
  if (duties.some(isSettled)) {
    throw new Error(`The program itself needs ${named}, so it stays.`)
  }
  throw new Error(
    `The program posts to ${named}. Open the account that is to do that from now on, and say so there under “What it is for”. Then archive this one.`,
  )
}

/**
 * Takes an account out of use: archives it if anything was posted to it or names it, and deletes it otherwise. While an
 * accountant's copy is out it is always archived, since the accountant may have posted to it.
 */
export function archiveAccount(
  db: Books,
  id: number,
  isCopyOut = false,
): { archived: boolean; deleted: boolean; reason?: string } {
  checkNotNeeded(db, id)
  const hasHistory = value(db, 'SELECT 1 FROM journal_lines WHERE account_id = ? LIMIT 1', id) !== null
  // What recurs names accounts by their numbers, so no column refers to them.
  const isNeeded = hasHistory || isNamed(db, id) || usesOf(db, id).length > 0
  if (!isNeeded && !isCopyOut) {
    change(db, 'DELETE FROM accounts WHERE id = ?', id)
    return { archived: false, deleted: true }
  }
  update(db, 'accounts', id, { archived_at: now() })
  const reason = hasHistory ? 'has history' : isNeeded ? 'is in use elsewhere' : "an accountant's copy is out"
  return { archived: true, deleted: false, reason: `${reason}, archived instead of deleted` }
}

/** Lets an archived account take entries again. */
export function unarchiveAccount(db: Books, id: number): true {
  if (!update(db, 'accounts', id, { archived_at: null })) throw new Error(`No account ${id}`)
  return true
}
