/** The numbers of cheques. Each bank account has a cheque book of its own, in which no number is ever used twice. */
import { wholeFrom } from '../../input'
import { type Books, getMeta, setMeta, value } from '../../ledger/books'

const FIRST = 1001

const settingOf = (accountId: number): string => `check_next_${accountId}`

export const chequeNumberFrom = (given: unknown): number =>
  wholeFrom(given, 'A cheque number is a whole number above zero', 1)

/** The number that the account's next cheque will take. */
export function nextCheckNumber(db: Books, accountId: number): number {
  const set = Number(getMeta(db, settingOf(accountId)))
  const next = set > 0 ? set : (highestNumber(db, accountId) ?? FIRST - 1) + 1
  return isUsed(db, accountId, next) ? firstFreeAfter(db, accountId, next) : next
}

/** The first unused number after a used one. Renumbered cheques can have taken the numbers that come next. */
const firstFreeAfter = (db: Books, accountId: number, number: number): number =>
  value<number>(
    db,
    `SELECT check_number + 1 FROM checks c
     WHERE bank_account_id = @accountId AND check_number >= @number AND NOT EXISTS (
       SELECT 1 FROM checks WHERE bank_account_id = @accountId AND check_number = c.check_number + 1)
     ORDER BY check_number LIMIT 1`,
    { accountId, number },
  ) ?? number

const highestNumber = (db: Books, accountId: number): number | null =>
  value(db, 'SELECT MAX(check_number) FROM checks WHERE bank_account_id = ?', accountId)

const isUsed = (db: Books, accountId: number, number: number): boolean =>
  value(db, 'SELECT 1 FROM checks WHERE bank_account_id = ? AND check_number = ?', accountId, number) !== null

export function refuseUsedNumber(db: Books, accountId: number, number: number): void {
  if (isUsed(db, accountId, number)) throw new Error(`Cheque ${number} already exists on this account.`)
}

/** Sets the first number of a new cheque book. */
export function setNextCheckNumber(db: Books, accountId: number, given: number): number {
  const number = chequeNumberFrom(given)
  const highest = highestNumber(db, accountId)
  if (highest !== null && highest >= number) {
    throw new Error(`Cheque ${highest} has already been written on this account. Start from ${highest + 1} or later.`)
  }
  setMeta(db, settingOf(accountId), number)
  return number
}

/** Continues the numbering after the cheque that was used last, whatever its number. */
export function goOnAfter(db: Books, accountId: number, number: number): number {
  setMeta(db, settingOf(accountId), number + 1)
  return number + 1
}
