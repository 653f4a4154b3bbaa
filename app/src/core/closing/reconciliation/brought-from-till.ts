/**
 * Finds cash that was brought from a till to the bank and posted as new income there, though it was that already when it
 * came into the till.
 */
import { isBrought } from '../../banking/matching/merchant-words'
import { type Till, takingsIn, tillsOf } from '../../banking/tills'
import { type Books, rows } from '../../ledger/books'

export type { Till }

export interface Brought {
  entryId: number
  date: string
  memo: string
  amount: number
  till: Till
}

/** Looks at what was posted from the bank in some days. No till gives more than it holds. */
export function broughtFromTill(db: Books, asked: { accountId: number; since: string; through: string }): Brought[] {
  const tills = tillsOf(db)
    .filter(({ cents }) => cents > 0)
    .map((till) => ({ till, left: till.cents, incomes: takingsIn(db, till) }))
    .filter(({ incomes }) => incomes.length > 0)
  if (!tills.length) return []
  return rows<Omit<Brought, 'till'> & { income: number; description: string }>(
    db,
    `SELECT e.id AS entryId, r.txn_date AS date, e.memo, r.amount_cents AS amount, l.account_id AS income, r.description
     FROM bank_rows r JOIN journal_entries e ON e.id = r.entry_id JOIN journal_lines l ON l.entry_id = e.id
     WHERE r.account_id = @accountId AND r.status = 'posted' AND r.amount_cents > 0
       AND r.txn_date > @since AND r.txn_date <= @through AND l.account_id IN (SELECT value FROM json_each(@incomes))
       AND NOT EXISTS (SELECT 1 FROM explained_entries WHERE entry_id = e.id)
     ORDER BY r.txn_date, r.id`,
    { ...asked, incomes: JSON.stringify(tills.flatMap(({ incomes }) => incomes)) },
  ).flatMap(({ income, description, ...brought }) => {
    const from = tills.find(({ left, incomes }) => left >= brought.amount && incomes.includes(income))
    if (!from || !isBrought(description)) return []
    from.left -= brought.amount
    return [{ ...brought, till: from.till }]
  })
}
