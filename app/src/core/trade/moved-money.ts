/** The money that moved for a document: the payments of an invoice or a bill, and the refunds of a credit note. */
import { type Books, rows, update } from '../ledger/books'
import { reversalOf, reverseEntry } from '../ledger/journal'
import { mendingDay } from '../ledger/open-period'
import type { Voiding } from './voiding'

/**
 * The tables of such money: what people call a row, its columns for the document, the date and the account, and the
 * name that the account has in answers.
 */
const MOVED = {
  payments: { word: 'payment', of: 'invoice_id', dated: 'paid_date', on: 'deposit_account_id', as: 'deposit_account' },
  bill_payments: { word: 'payment', of: 'bill_id', dated: 'paid_date', on: 'pay_account_id', as: 'pay_account' },
  credit_refunds: { word: 'refund', of: 'credit_id', dated: 'refund_date', on: 'from_account_id', as: 'account' },
  vendor_credit_refunds: { word: 'refund', of: 'credit_id', dated: 'refund_date', on: 'to_account_id', as: 'account' },
} as const

interface MovedMoney {
  id: number
  entry_id: number | null
  /** 1 once it was voided. The row stays, and sums for days before that still count it. */
  voided: 0 | 1
}

export interface Mendable {
  /** The best date for taking it back. It is also the date where none is given. */
  mendOn: string
}

/** The money that moved for a document, by date, each row with the number and the name of its account. */
export function moneyFor<Money extends MovedMoney & Mendable>(
  db: Books,
  table: keyof typeof MOVED,
  documentId: number,
): Money[] {
  const { of, dated, on, as } = MOVED[table]
  return rows<Money & Record<typeof dated, string>>(
    db,
    `SELECT m.*, a.code AS ${as}_code, a.name AS ${as}_name
     FROM ${table} m JOIN accounts a ON a.id = m.${on} WHERE ${of} = ? ORDER BY ${dated}, m.id`,
    documentId,
  ).map((money) => ({ ...money, mendOn: mendingDay(db, money[dated]) }))
}

/**
 * Voids a payment, so that its document is owed again, or a refund, so that its credit can be used again. Returns the
 * id of the reversal. If a person has reversed the entry already, that reversal counts.
 */
export function takeBackMoney(
  db: Books,
  table: keyof typeof MOVED,
  { id, entry_id: entryId, voided }: MovedMoney,
  voiding: Voiding,
): number {
  if (voided || entryId === null) throw new Error(`That ${MOVED[table].word} was taken back already.`)
  update(db, table, id, { voided: 1 })
  return reversalOf(db, entryId) ?? reverseEntry(db, entryId, voiding)
}
