/** Asks about money that pays what the books have counted already: a debt on an account, or what an entry has said is due. */
import { addDays } from '../../dates'
import { type AccountRow, isIncome } from '../../ledger/accounts'
import { type Books, row, rows } from '../../ledger/books'
import { plainMoney } from '../../ledger/money'
import { accountIfAny } from '../../ledger/own-accounts'
import { isReversed } from '../../ledger/replacements'
import { SOURCES, standsAlone } from '../../ledger/sources'
import { balanceBefore } from '../../ledger/totals'
import { holdsMoney } from '../bank-rows'
import { CASHED_DAYS } from '../matching/days'
import type { Movement } from '../matching/movements'

/**
 * A card takes what was owed when its month ended, and the tax office what was owed when its quarter did. A round sum agrees by
 * chance.
 */
export function owedElsewhere(
  db: Books,
  { accountId, date, amount }: Movement,
  category: AccountRow | null,
): string | null {
  if (amount >= 0 || amount % 100 === 0 || category?.type === 'liability') return null
  const first = addDays(date, -CASHED_DAYS)
  // Vendors are owed their bills.
  const debts = rows<Pick<AccountRow, 'id' | 'code' | 'name'>>(
    db,
    `SELECT id, code, name FROM accounts
     WHERE type = 'liability' AND id IS NOT ? AND id <> ? AND archived_at IS NULL ORDER BY code`,
    accountIfAny(db, 'payables')?.id ?? null,
    accountId,
  )
  for (const { id, code, name } of debts) {
    const moved = rows<{ dated: string; cents: number; paid: number }>(
      db,
      `SELECT dated, SUM(debit_cents - credit_cents) AS cents, MAX(debit_cents) AS paid
       FROM journal_lines JOIN journal_entries e ON e.id = entry_id
       WHERE account_id = ? AND dated BETWEEN ? AND ? AND reverses_id IS NULL AND NOT ${isReversed('e')}
       GROUP BY dated ORDER BY dated`,
      id,
      first,
      date,
    )
    let [balance, owedOn] = [balanceBefore(db, [id], first), '']
    for (const { dated, cents, paid } of moved) {
      balance += cents
      if (balance === amount) owedOn = dated
      // What was paid since is owed no longer, whatever has come on top.
      else if (paid >= -amount) owedOn = ''
    }
    if (!owedOn) continue
    return `On ${owedOn}, you owed just ${plainMoney(-amount)} on ${code} ${name}. If this pays it, choose ${code} ${name} instead: posted here, it counts twice.`
  }
  return null
}

/** The entries of documents and of what the program works out say nothing of a payment. */
const OF_OTHERS = JSON.stringify(SOURCES.filter((source) => !standsAlone({ source }) || source === 'import'))

/**
 * Asks about a cost or an income that an entry without money has counted already, such as what was due at the end of a month. Once
 * as much has gone off the other account, it was paid or taken back.
 */
export function countedBefore(db: Books, { date, amount }: Movement, category: AccountRow | null): string | null {
  if (!category || !isIncome(category)) return null
  const due = row<{ memo: string; date: string; on: string }>(
    db,
    `SELECT due.memo, date, code || ' ' || name AS "on" FROM (
       SELECT e.id, e.memo, dated AS date FROM journal_lines l JOIN journal_entries e ON e.id = entry_id
       WHERE account_id = @id AND dated BETWEEN @first AND @date AND debit_cents - credit_cents = -@amount
         AND source NOT IN (SELECT value FROM json_each(@ofOthers)) AND NOT ${isReversed('e')}) due
       JOIN journal_lines o ON o.entry_id = due.id JOIN accounts a ON a.id = o.account_id
     WHERE o.account_id <> @id GROUP BY due.id HAVING COUNT(*) = 1 AND a.type IN ('asset', 'liability') AND NOT ${holdsMoney('a')}
       AND NOT EXISTS (SELECT 1 FROM journal_lines back
         WHERE back.account_id = o.account_id AND back.dated >= due.date AND back.entry_id <> due.id
           AND NOT EXISTS (SELECT 1 FROM journal_entries WHERE reverses_id = back.entry_id)
           AND back.debit_cents = o.credit_cents AND back.credit_cents = o.debit_cents)
     ORDER BY date DESC LIMIT 1`,
    { id: category.id, first: addDays(date, -CASHED_DAYS), date, amount, ofOthers: OF_OTHERS },
  )
  return due
    ? `${due.memo ? `“${due.memo}”` : 'An entry'} of ${due.date} has counted just this. If it is that, choose ${due.on} instead: posted here, it counts twice.`
    : null
}
