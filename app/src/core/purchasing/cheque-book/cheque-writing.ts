/** Writes cheques that pay bills, and voids them. */
import { now } from '../../dates'
import { dayFrom, textFrom, textOf } from '../../input'
import { type Books, insert, row, transact, update } from '../../ledger/books'
import { accountFor } from '../../ledger/own-accounts'
import { takeBackMoney } from '../../trade/moved-money'
import { type VoidOptions, voidingDay } from '../../trade/voiding'
import { type BillPaymentRow, existingBill } from '../bills'
import { payBill } from '../payments'
import { chequeNumberFrom, goOnAfter, nextCheckNumber, refuseUsedNumber } from './cheque-numbers'
import { existingCheque } from './cheques'

export interface NewCheque {
  billId: number
  date: string
  /** In cents; the unpaid balance of the bill, if left out. */
  amount?: number | null
  payAccountCode?: string | null
  /** The bill's reference if left out. */
  memo?: string | null
  /** The next number of the account, if left out. */
  number?: number | string | null
}

/** Records the payment of a bill, and adds the cheque to those to be printed. */
export function writeCheck(db: Books, cheque: NewCheque) {
  const date = dayFrom(cheque.date, 'A cheque needs a date, as YYYY-MM-DD')
  const bill = existingBill(db, cheque.billId)
  const { id: accountId, code, type } = accountFor(db, 'bank', cheque.payAccountCode)
  if (type !== 'asset') throw new Error(`A cheque is drawn on a bank account, and ${code} is ${type}.`)
  const amount = cheque.amount ?? bill.totals.balance
  const number = chequeNumberFrom(cheque.number ?? nextCheckNumber(db, accountId))
  refuseUsedNumber(db, accountId, number)

  return transact(db, () => {
    const paymentId = payBill(db, {
      billId: bill.id,
      date,
      amount,
      method: 'check',
      reference: String(number),
      payAccountCode: code,
    })
    const checkId = insert(db, 'checks', {
      check_number: number,
      bank_account_id: accountId,
      payment_id: paymentId,
      vendor_id: bill.vendor_id,
      payee: bill.vendor_name,
      check_date: date,
      amount_cents: amount,
      memo: textOf(cheque.memo) || bill.reference,
    })
    goOnAfter(db, accountId, number)
    return { checkId, paymentId, number, amount }
  })
}

/** Voids a cheque and reverses its payment, so that the bill is unpaid again. The number is never used again. */
export function voidCheck(db: Books, id: number, options: VoidOptions = {}) {
  const { check_number: number, ...cheque } = existingCheque(db, id)
  if (cheque.status === 'void') throw new Error(`Cheque ${number} is already void.`)
  const reason = textFrom(options.reason, 'Say why this cheque is being voided.').trim()
  const payment = row<BillPaymentRow>(db, 'SELECT * FROM bill_payments WHERE id = ?', cheque.payment_id)
  if (!payment?.entry_id) throw new Error('That cheque has no payment behind it to reverse.')
  const reversal = {
    date: voidingDay(cheque.check_date, options.date, cheque.check_date),
    memo: `Cheque ${number} to ${cheque.payee} voided: ${reason}`,
  }

  return transact(db, () => {
    const voidEntry = takeBackMoney(db, 'bill_payments', payment, reversal, true)
    update(db, 'checks', cheque.id, {
      status: 'void',
      void_reason: reason,
      void_entry_id: voidEntry,
      voided_at: now(),
    })
    return { checkId: cheque.id, voidEntry, number }
  })
}
