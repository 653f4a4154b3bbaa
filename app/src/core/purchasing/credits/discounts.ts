/** Writes the credit for what a vendor lets off. */
import { accountById } from '../../ledger/accounts'
import type { Books } from '../../ledger/books'
import { allocate } from '../../ledger/money'
import { itemById } from '../../stockroom/items'
import type { LetOff } from '../../trade/credits'
import { existingBill } from '../bills'
import { createVendorCredit } from './vendor-credit-writing'

/** Credits a part of each line, and so of the tax that is one. Goods may be sold already, so theirs comes off what they cost. */
export function letOffBill(db: Books, { id, amount, date: creditDate, reason }: LetOff): number {
  const { vendor_id: vendorId, lines } = existingBill(db, id)
  const shares = allocate(
    amount,
    lines.map((line) => line.amount_cents),
  )
  const credited = lines.flatMap(({ code, description, item_id, qty_milli }, at) => {
    const item = qty_milli === null ? null : itemById(db, item_id)
    const cost = item?.tracked ? accountById(db, item.cogs_account_id ?? 0) : null
    return shares[at] ? { accountCode: cost?.code ?? code, description, amount: shares[at] } : []
  })
  return createVendorCredit(db, { vendorId, creditDate, reason, lines: credited, enter: true })
}
