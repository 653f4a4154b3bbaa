/** Takes back what an entry has moved, together with what it had settled. */
import { type Books, value } from '../ledger/books'
import { existingEntry, reversalOf, reverseEntry } from '../ledger/journal'
import { mendingDay } from '../ledger/open-period'
import { sourceWords, standsAlone } from '../ledger/sources'
import { voidVendorRefund } from '../purchasing/credits/vendor-credit-using'
import { voidBillPayment } from '../purchasing/payments'
import { voidRefund } from '../sales/credits/credit-using'
import { voidDeposit } from '../sales/depositing'
import { voidPayment } from '../sales/payments'

/** The tables of what has an entry of its own, by the source of that, and how it is taken back. */
const TAKING_BACK: Record<string, [table: string, takeBack: (db: Books, id: number) => unknown] | undefined> = {
  payment: ['payments', voidPayment],
  bill_payment: ['bill_payments', voidBillPayment],
  credit_refund: ['credit_refunds', voidRefund],
  vendor_credit_refund: ['vendor_credit_refunds', voidVendorRefund],
  deposit: ['deposits', (db, id) => voidDeposit(db, id, { reason: 'taken back' })],
}

/** Gives the id of the reversal. */
export function takeBackEntry(db: Books, entryId: number): number {
  const entry = existingEntry(db, entryId)
  const [table, takeBack] = TAKING_BACK[entry.source] ?? []
  const id = table && value<number>(db, `SELECT id FROM ${table} WHERE entry_id = ?`, entryId)
  if (id && takeBack) takeBack(db, id)
  else if (standsAlone(entry)) return reverseEntry(db, entryId, { date: mendingDay(db, entry.entry_date) })
  else throw new Error(`This is the entry of a ${sourceWords(entry.source)}. Void that, and the entry goes with it.`)
  return reversalOf(db, entryId) ?? 0
}
