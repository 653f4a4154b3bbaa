/** The payments that wait to be banked. */
import type { HeldPayment } from '../../sales/undeposited'
import type { Counterpart } from '../matching/counterparts'
import type { Movement } from '../matching/movements'
import { isAhead, isBrought, isCash, isCheque, isTransfer } from '../matching/ways'

/** A payment that waits to be banked, or a refund that was paid from such money and has an amount below 0. */
export interface HeldMoney extends Counterpart {
  method: string
}

export const heldMoney = (held: HeldPayment[]): HeldMoney[] =>
  held.map(({ id, customer_name: party, invoice_number: number, amount_cents: amount, method, ...payment }) => ({
    kind: 'deposit',
    id,
    name: `the payment of ${party} that waits to be banked`,
    party,
    number,
    method,
    entryId: null,
    amount,
    day: payment.paid_date,
    since: payment.owed_since,
    isSomebody: true,
    purse: { left: Math.abs(amount) },
    fits: (movement) => movement.accountType === 'asset' && mayBring(movement, method),
  }))

/** Cash and checks are taken to the bank, and nothing is kept back from them. */
export const isCarried = (method: string): boolean => isCash(method) || isCheque(method)

/** Nobody has to type how money came. */
export const isForSlip = ({ method }: HeldMoney): boolean => !method || isCarried(method)

/** Whether a payment may be in a movement, by how the money came. What was sent from savings or for an order is nobody's cash. */
const mayBring = ({ description }: Movement, method: string): boolean =>
  isCarried(method)
    ? !isTransfer(description) && !isAhead(description)
    : !(isTransfer(method) && isBrought(description))
