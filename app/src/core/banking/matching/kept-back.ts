/** How much may be missing of some money when the bank shows it: a fee, a discount, or cash that somebody has kept. */
import type { Movement } from './movements'
import { isCash } from './ways'

/** The largest fee or discount, as a share. */
const FEE_MAX = 0.05

/** If more than this share of some cash was kept, or the books have less of it, it is rather other money. */
const CASH_KEPT_MAX = 0.5

/** The bank may have taken its fee with what came back, but hardly as much as that. */
export const BOUNCED_MIN = 0.5

type Shown = Pick<Movement, 'amount' | 'description'>

/**
 * Whether the bank may have shown an amount in this sum. What comes in never gets more on its way, and nothing is taken off
 * cash.
 */
export function isNear(amount: number, { amount: shown, description }: Shown): boolean {
  if (isCash(description) || (amount > 0 && shown > amount)) return shown === amount
  return Math.abs(shown - amount) <= FEE_MAX * Math.abs(amount)
}

/** Whether some cash may be what was brought to the bank, less what was kept, or with some that the books don't have. */
export const mayBeBrought = (cash: number, brought: number): boolean =>
  Math.min(cash, brought) >= Math.max(cash, brought) * CASH_KEPT_MAX
