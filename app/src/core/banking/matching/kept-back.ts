/** How much may be missing of some money when the bank shows it: a fee, a discount, or cash that somebody has kept. */
import { groupedBy } from '../../grouping'
import { sumOf } from '../../ledger/money'
import type { Movement } from './movements'
import { isCash } from './ways'

/** The largest fee or discount, as a share. */
const FEE_MAX = 0.05

/** If more than this share of some cash was kept, or the books have less of it, it is rather other money. */
const CASH_KEPT_MAX = 0.5

type Shown = Pick<Movement, 'amount' | 'description'>

/**
 * Whether the bank may have shown an amount in this sum. What comes in never gets more on its way, and nothing is taken off
 * cash.
 */
export function isNear(amount: number, { amount: shown, description }: Shown): boolean {
  if (isCash(description) || (amount > 0 && shown > amount)) return shown === amount
  return Math.abs(shown - amount) <= FEE_MAX * Math.abs(amount)
}

/** The smallest and the largest amount that the bank may have shown in a sum. */
export const amountsNear = (shown: number): [number, number] => [shown / (1 + FEE_MAX), shown / (1 - FEE_MAX)]

/** Whether some cash may be what was brought to the bank, less what was kept, or with some that the books don't have. */
export const mayBeBrought = (cash: number, brought: number): boolean =>
  Math.min(cash, brought) >= Math.max(cash, brought) * CASH_KEPT_MAX

interface Taken {
  day: string
  amount: number
  name: string
}

/** The takings of a day, or of some that followed each other, if a card company has paid out that sum less its fee. */
export function paidOutAs<Each extends Taken>(takings: Each[], shown: Shown): Each[] {
  const days = [...groupedBy(takings, ({ day }) => day).values()]
  const inARow = days.flatMap((_, from) => days.slice(from).map((_, more) => days.slice(from, from + more + 1).flat()))
  const isPaid = (taken: Each[]) =>
    isNear(
      sumOf(taken, (each) => each.amount),
      shown,
    )
  return inARow.find(isPaid) ?? inARow.map(typedOnce).find(isPaid) ?? []
}

/** Takings without what somebody has typed twice. */
const typedOnce = <Each extends Taken>(takings: Each[]): Each[] => [
  ...new Map(takings.map((each) => [`${each.day} ${each.amount} ${each.name}`, each])).values(),
]
