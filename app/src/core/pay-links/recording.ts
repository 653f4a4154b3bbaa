/** Brings a payment that was made on a link into the books, and tells what such payments have come to. */
import { ensureClearing } from '../banking/card-links'
import { passOverCharge } from '../banking/deciding'
import { now } from '../dates'
import { dayFrom } from '../input'
import { accountByCode } from '../ledger/accounts'
import { type Books, row, transact, update, value } from '../ledger/books'
import { postEntry } from '../ledger/journal'
import { codeFor } from '../ledger/own-accounts'
import { LAST_DATE } from '../ledger/ranges'
import { existingInvoice } from '../sales/invoices'
import { recordPayment } from '../sales/payments'
import type { PayLinkPayment } from './payments'

export interface RecordedPayment {
  entryId: number
  feeEntryId: number | null
  grossCents: number
  feeCents: number
  netCents: number
  /** The number of the clearing account, where the money waits for its payout. */
  clearing: string
  /** The number of the invoice. */
  invoice: string
}

export interface Recording {
  paymentId: number
  /** The day that it was paid when nobody says. */
  date?: string | null
  feeCode?: string | null
}

/** Records a payment, and its fee as an entry of its own. */
export function recordPayLink(db: Books, { paymentId, date, feeCode }: Recording): RecordedPayment {
  const payment = row<PayLinkPayment>(db, 'SELECT * FROM pay_link_payments WHERE id = ?', paymentId)
  if (!payment) throw new Error(`No pay-link payment ${paymentId}`)
  if (payment.entry_id) throw new Error('That payment has already been recorded.')
  const { id: invoiceId, number, status } = existingInvoice(db, payment.invoice_id)
  if (status === 'void') {
    throw new Error(
      `Invoice ${number} is void, and this is money that actually arrived. Refund it in Stripe, or raise an invoice it belongs to.`,
    )
  }
  const feesTo = feeCode ?? codeFor(db, 'bankCharges')
  const fees = accountByCode(db, feesTo)
  if (!fees) throw new Error(`No account numbered ${feesTo} to put the processing fee on`)
  const on = dayFrom(date ?? payment.paid_on, 'A date must be YYYY-MM-DD')
  const { gross_cents: grossCents, fee_cents: feeCents } = payment

  return transact(db, () => {
    // The card feed may have seen the charge before anybody knew that it was this payment.
    passOverCharge(db, payment.balance_txn, `Recorded as the payment of invoice ${number}.`)
    const clearing = ensureClearing(db)
    const recorded = recordPayment(db, {
      invoiceId,
      date: on,
      amount: grossCents,
      method: 'card',
      reference: payment.session_id,
      depositAccountCode: clearing.code,
    })
    const entryId = value<number>(db, 'SELECT entry_id FROM payments WHERE id = ?', recorded) as number
    const feeEntryId =
      feeCents > 0
        ? postEntry(db, {
            date: on,
            memo: `Card processing fee on invoice ${number}`,
            lines: [
              { accountId: fees.id, debit: feeCents },
              { accountId: clearing.id, credit: feeCents },
            ],
          })
        : null
    update(db, 'pay_link_payments', payment.id, { entry_id: entryId, recorded_at: now() })
    const netCents = grossCents - feeCents
    return { entryId, feeEntryId, grossCents, feeCents, netCents, clearing: clearing.code, invoice: number }
  })
}

interface PayLinkSums {
  recorded: number
  grossCents: number
  feeCents: number
  netCents: number
  waiting: number
  waitingCents: number
}

/** What the recorded payments have put through the clearing account, and what still waits. */
export function payLinkCheck(db: Books, { asOf }: { asOf?: string | null } = {}) {
  const sums = row<PayLinkSums>(
    db,
    `SELECT COUNT(*) FILTER (WHERE is_recorded) AS recorded, IFNULL(SUM(gross_cents) FILTER (WHERE is_recorded), 0) AS grossCents,
       IFNULL(SUM(fee_cents) FILTER (WHERE is_recorded), 0) AS feeCents,
       IFNULL(SUM(gross_cents - fee_cents) FILTER (WHERE is_recorded), 0) AS netCents,
       COUNT(*) FILTER (WHERE entry_id IS NULL) AS waiting,
       IFNULL(SUM(gross_cents) FILTER (WHERE entry_id IS NULL), 0) AS waitingCents
     FROM (SELECT *, entry_id IS NOT NULL AND paid_on <= ? AS is_recorded FROM pay_link_payments)`,
    asOf || LAST_DATE,
  ) as PayLinkSums
  return {
    asOf: asOf || null,
    ...sums,
    note: 'What pay links put into the clearing account. The clearing account also holds every other card charge: Card feeds ties the whole of it back.',
  }
}
