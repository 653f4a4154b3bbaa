/** Pairs what the bank tells with what the books hold or expect. Everything there answers for its own money once. */
import { daysBetween } from '../dates'
import { groupedBy } from '../grouping'
import type { AccountType } from '../ledger/accounts'
import { mentions, sharedWords } from './merchant-words'

/** How far the bank's day may lie from the day in the books. */
export const DAYS_APART = 3

/** A movement of an account, as a statement or a feed tells it. */
export interface Movement {
  /** Its row's, once it is one. */
  id?: number
  accountId: number
  accountType: AccountType
  /** Whether a feed has brought it, and not a file. */
  isFed: boolean
  date: string
  description: string
  reference: string
  /** Cents, above 0 where the account gains. */
  amount: number
}

/** In the order in which they are preferred where nothing else decides: first what is in the books already. */
const KINDS = ['entry', 'payrun', 'row', 'deposit', 'invoice', 'bill'] as const

/** Something in the books that a movement may be the money of. */
export interface Counterpart {
  kind: (typeof KINDS)[number]
  id: number
  /** What people call it. */
  name: string
  /** Whose money it is, as the bank may name them. */
  party: string
  /** The number that they may have written with their payment. */
  number?: string
  /** The entry that has the money already; null while it has still to be recorded. */
  entryId: number | null
  amount: number
  day: string
  /** How much it can still answer for. What is paid in several movements shares it among them. */
  purse: { left: number }
  fits(movement: Movement): boolean
}

/** Whether the movement has the number that was written with a payment. */
export const hasNumber = ({ description, reference }: Movement, number: string | undefined): boolean =>
  number !== undefined && mentions(`${description} ${reference}`, number)

export const isNear = (day: string, { date }: Movement): boolean =>
  Math.abs(daysBetween(day, date) ?? Infinity) <= DAYS_APART

/** Gives each movement the one that it most likely belongs to. The name decides first, then how near their days are. */
export function pairUp<Told extends Movement, Found extends Counterpart>(
  movements: readonly Told[],
  counterparts: readonly Found[],
): Map<Told, Found> {
  const ofAmount = groupedBy(counterparts, ({ amount }) => amount)
  const pairs = movements.flatMap((movement) =>
    (ofAmount.get(movement.amount) ?? [])
      .filter((counterpart) => counterpart.fits(movement))
      .map((counterpart) => ({ movement, counterpart, rank: rankOf(movement, counterpart) })),
  )
  const found = new Map<Told, Found>()
  for (const { movement, counterpart } of pairs.sort((one, other) => compared(one.rank, other.rank))) {
    const size = Math.abs(movement.amount)
    if (found.has(movement) || counterpart.purse.left < size) continue
    counterpart.purse.left -= size
    found.set(movement, counterpart)
  }
  return found
}

/** What decides between several, the weightiest first. The lowest comes first; equals stay in the order of their days. */
function rankOf(movement: Movement, { kind, party, number, day }: Counterpart): number[] {
  const { date, description, reference } = movement
  const names = sharedWords(party, `${description} ${reference}`).length + (hasNumber(movement, number) ? 2 : 0)
  // A document may be paid long after its day: there the oldest comes first.
  const isOwed = kind === 'invoice' || kind === 'bill'
  return [-names, KINDS.indexOf(kind), isOwed ? 0 : Math.abs(daysBetween(day, date) ?? 0)]
}

function compared(one: number[], other: number[]): number {
  const at = one.findIndex((part, place) => part !== other[place])
  return at < 0 ? 0 : (one[at] ?? 0) - (other[at] ?? 0)
}
