/** Asks about money that pays a debt which the books have on an account, such as that of a credit card. */
import { addDays } from '../../dates'
import type { AccountRow } from '../../ledger/accounts'
import { type Books, rows } from '../../ledger/books'
import { plainMoney } from '../../ledger/money'
import { accountIfAny } from '../../ledger/own-accounts'
import { balanceBefore } from '../../ledger/totals'
import { CASHED_DAYS } from '../matching/days'
import type { Movement } from '../matching/movements'

/** A card takes what was owed when its month ended, and the tax office what was owed when its quarter did. */
export function owedElsewhere(db: Books, { date, amount }: Movement, category: AccountRow | null): string | null {
  if (amount >= 0 || category?.type === 'liability') return null
  const first = addDays(date, -CASHED_DAYS)
  // Vendors are owed their bills.
  const debts = rows<Pick<AccountRow, 'id' | 'code' | 'name'>>(
    db,
    "SELECT id, code, name FROM accounts WHERE type = 'liability' AND id IS NOT ? AND archived_at IS NULL ORDER BY code",
    accountIfAny(db, 'payables')?.id ?? null,
  )
  for (const { id, code, name } of debts) {
    const moved = rows<{ dated: string; cents: number }>(
      db,
      `SELECT dated, SUM(debit_cents - credit_cents) AS cents FROM journal_lines
       WHERE account_id = ? AND dated BETWEEN ? AND ? GROUP BY dated ORDER BY dated`,
      id,
      first,
      date,
    )
    let [balance, owedOn] = [balanceBefore(db, [id], first), '']
    for (const { dated, cents } of moved) {
      balance += cents
      if (balance === amount) owedOn = dated
    }
    // Some of it may be paid by now.
    if (!owedOn || balance > amount) continue
    return `On ${owedOn}, you owed just ${plainMoney(-amount)} on ${code} ${name}. If this pays it, choose ${code} ${name} instead: posted here, it counts twice.`
  }
  return null
}
