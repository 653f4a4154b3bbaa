/** What a careful bookkeeper would ask before a row of a statement is posted to an account. */
import { accountByCode } from '../ledger/accounts'
import { type Books, value } from '../ledger/books'
import { codeIfAny } from '../ledger/own-accounts'
import { checkEntry, type EntryWarning } from '../ledger/warnings'
import { type BankRow, existingBankRow } from './bank-rows'
import { belongings } from './belonging'

/** The warnings that make sense for a bank row. Its date and amount come from the bank, and are not in doubt. */
const DOUBTS: EntryWarning['key'][] = ['possible_duplicate', 'unusual_coding']

/** One sentence for each doubt. None of them prevents the posting. */
export function doubtsAbout(db: Books, { rowId, categoryCode }: { rowId: number; categoryCode: string }): string[] {
  const row = existingBankRow(db, rowId)
  const owed = owedOn(db, categoryCode)
  if (owed) {
    return [
      `Posted here, this money pays no ${owed}: they all stay owing. To pay one, record the payment on the ${owed}, then set this row aside.`,
    ]
  }
  const belongsTo = belongings(db).get(row.id)
  if (belongsTo) {
    const instead = belongsTo.entryId !== null || belongsTo.kind === 'row' ? 'set it aside' : 'record it there'
    return [`This looks like ${belongsTo.name}. Posted here, it counts twice: ${instead} instead.`]
  }
  return warningsOn(db, row, categoryCode)
    .filter(({ key }) => DOUBTS.includes(key))
    .map(({ message }) => message)
}

/** The documents whose unpaid balances are on an account; null for any other account. */
function owedOn(db: Books, code: string): 'invoice' | 'bill' | null {
  if (code === codeIfAny(db, 'receivables')) return 'invoice'
  return code === codeIfAny(db, 'payables') ? 'bill' : null
}

function warningsOn(db: Books, row: BankRow, categoryCode: string): EntryWarning[] {
  const [amount, isGain] = [Math.abs(row.amount_cents), row.amount_cents > 0]
  return checkEntry(db, {
    date: row.txn_date,
    memo: row.description,
    lines: [
      { accountId: row.account_id, [isGain ? 'debit' : 'credit']: amount },
      { accountId: accountByCode(db, categoryCode)?.id, [isGain ? 'credit' : 'debit']: amount },
    ],
  }).filter(({ entryIds }) => !entryIds || hasUntold(db, entryIds))
}

/**
 * Whether one of the entries is not matched with any bank row. One that is matched is a movement of its own, and no
 * duplicate.
 */
const hasUntold = (db: Books, entryIds: number[]): boolean =>
  value(
    db,
    'SELECT 1 FROM json_each(?) WHERE NOT EXISTS (SELECT 1 FROM bank_rows WHERE entry_id = value)',
    JSON.stringify(entryIds),
  ) !== null
