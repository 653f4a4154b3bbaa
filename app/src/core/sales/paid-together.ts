/**
 * Records a sum with which a customer has paid several invoices: a payment on each. They reach the bank together, so its
 * one row is the deposit of them all.
 */
import { listFrom, textOf } from '../input'
import { type Books, transact } from '../ledger/books'
import { accountFor } from '../ledger/own-accounts'
import { createDeposit } from './depositing'
import { type PaymentInput, recordPayment } from './payments'

export interface PaidTogether extends Pick<PaymentInput, 'date' | 'method' | 'reference'> {
  payments: Pick<PaymentInput, 'invoiceId' | 'amount'>[]
  /** The number of the account that the money came into. */
  bankCode: string
}

/** Returns the id of the deposit. */
export function payTogether(db: Books, { payments, bankCode, ...paid }: PaidTogether): number {
  const each = listFrom(payments, 'Say which invoices were paid')
  return transact(db, () => {
    const { code: depositAccountCode } = accountFor(db, 'undeposited')
    const paymentIds = each.map((payment) => {
      const { invoiceId, amount } = payment ?? {}
      return recordPayment(db, { ...paid, invoiceId, amount, depositAccountCode })
    })
    return createDeposit(db, { date: paid.date, bankCode, paymentIds, reference: textOf(paid.reference) })
  })
}
