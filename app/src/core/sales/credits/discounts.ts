/** Writes the credit note for what a customer is let off. */
import { accountById } from '../../ledger/accounts'
import type { Books } from '../../ledger/books'
import { allocate, taxInside } from '../../ledger/money'
import type { LetOff } from '../../trade/credits'
import { existingInvoice } from '../invoices'
import { createCreditMemo } from './credit-writing'

/** Credits a part of each line with its tax, so that the tax return knows of it. */
export function letOffInvoice(db: Books, { id, amount, date: memoDate, reason }: LetOff): number {
  const { customer_id: customerId, tax_rate_bp: taxRateBp, lines, totals } = existingInvoice(db, id)
  const [taxed = 0] = allocate(amount, [totals.taxableBase + totals.tax, totals.subtotal - totals.taxableBase])
  const { tax, odd } = taxInside(taxed, taxRateBp)
  const price = tax > 0 || taxRateBp === 0 ? taxed - tax - odd : 0
  const partsOf = (cents: number, taxable: boolean) => {
    const own = lines.filter((line) => line.amount_cents > 0 && Boolean(line.taxable) === taxable)
    const weighed = own.length ? own : lines
    return allocate(
      cents,
      weighed.map((line) => line.amount_cents),
    ).flatMap((unitPrice, at) => {
      const { description, revenue_account_id: accountId } = weighed[at] ?? {}
      const { code: revenueAccountCode } = accountById(db, accountId ?? 0) ?? {}
      return unitPrice ? { description, unitPrice, taxable, revenueAccountCode } : []
    })
  }
  const credited = [...partsOf(price, true), ...partsOf(amount - price - tax, false)]
  return createCreditMemo(db, { customerId, memoDate, taxRateBp, reason, lines: credited, issue: true })
}
