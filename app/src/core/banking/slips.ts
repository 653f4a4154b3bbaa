/** Finds the payments that were taken to the bank together, by their sum. */
import type { HeldPayment } from '../sales/undeposited'

/** Up to this many payments, every combination is tried. Among more, only payments that followed each other are. */
const FEW = 12

/** The payments that add up to an amount, or null. */
export const slipOf = (held: HeldPayment[], amount: number): HeldPayment[] | null =>
  inARow(held, amount) ?? (held.length <= FEW ? anyOf(held, amount) : null)

function inARow(held: HeldPayment[], amount: number): HeldPayment[] | null {
  let [first, sum] = [0, 0]
  for (const [last, { amount_cents }] of held.entries()) {
    sum += amount_cents
    while (sum > amount) sum -= held[first++]?.amount_cents ?? 0
    if (sum === amount) return held.slice(first, last + 1)
  }
  return null
}

function anyOf([first, ...others]: HeldPayment[], amount: number): HeldPayment[] | null {
  if (amount === 0) return []
  if (!first || amount < 0) return null
  const rest = anyOf(others, amount - first.amount_cents)
  return rest ? [first, ...rest] : anyOf(others, amount)
}
