/** What a careful bookkeeper would ask before a row of a statement is posted to an account. */
import { accountByCode } from '../ledger/accounts'
import { type Books, value } from '../ledger/books'
import { debitOf } from '../ledger/journal'
import { codeIfAny } from '../ledger/own-accounts'
import { checkEntry, type EntryWarning } from '../ledger/warnings'
import { type HeldPayments, listUndeposited } from '../sales/undeposited'
import { type BankRow, existingBankRow } from './bank-rows'
import { belongings } from './belonging'

/** The warnings that make sense for a bank row. Its date and amount come from the bank, and are not in doubt. */
const DOUBTS: EntryWarning['key'][] = ['possible_duplicate', 'unusual_coding']

/** One sentence for each doubt. None of them prevents the posting. */
export function doubtsAbout(db: Books, { rowId, categoryCode }: { rowId: number; categoryCode: string }): string[] {
  const row = existingBankRow(db, rowId)
  const unsettled = unsettledBy(db, row, categoryCode)
  if (unsettled) return [unsettled]
  const belongsTo = belongings(db).get(row.id)
  if (belongsTo) {
    const instead = belongsTo.entryId !== null || belongsTo.kind === 'row' ? 'set it aside' : 'record it there'
    return [`This looks like ${belongsTo.name}. Posted here, it counts twice: ${instead} instead.`]
  }
  if (row.amount_cents > 0 && banksNothing(categoryCode, listUndeposited(db))) {
    return [
      'Posted here, this money banks no payment: they all go on waiting. Tick the payments that it was, press “Bank these”, then set this row aside.',
    ]
  }
  return warningsOn(db, row, categoryCode)
    .filter(({ key }) => DOUBTS.includes(key))
    .map(({ message }) => message)
}

/** What remains open if money is posted to the account of the unpaid invoices or bills; null for any other account. */
function unsettledBy(db: Books, { amount_cents }: BankRow, code: string): string | null {
  const isReceived = amount_cents > 0
  if (code === codeIfAny(db, 'receivables')) {
    return isReceived
      ? `${paysNo('invoice')} If a customer has paid too much, post it as income, and give them a credit note for as much.`
      : usesNoCredit('To refund a customer, press “Refund the money”')
  }
  if (code !== codeIfAny(db, 'payables')) return null
  return isReceived ? usesNoCredit('If a vendor has refunded you, press “They refunded me”') : paysNo('bill')
}

const usesNoCredit = (whatToDo: string): string =>
  `Posted here, this money uses up no credit note. ${whatToDo} on the credit note, then set this row aside.`

const paysNo = (document: string): string =>
  `Posted here, this money pays no ${document}: they all stay owing. To pay one, record the payment on the ${document}, then set this row aside.`

/** Whether money would be posted to the account in which payments wait to be banked. */
const banksNothing = (categoryCode: string, { account, rows }: HeldPayments): boolean =>
  categoryCode === account.code && rows.length > 0

const warningsOn = (db: Books, row: BankRow, categoryCode: string): EntryWarning[] =>
  checkEntry(db, {
    date: row.txn_date,
    memo: row.description,
    lines: [
      { accountId: row.account_id, ...debitOf(row.amount_cents) },
      { accountId: accountByCode(db, categoryCode)?.id, ...debitOf(-row.amount_cents) },
    ],
  }).filter(({ entryIds }) => !entryIds || hasUntold(db, entryIds))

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
