/**
 * Recognises statements whose signs tell what is owed: a card may write a purchase as 4.20 and a payment as -300.00, and
 * the ledger of another program has money in under "Debit". The words beside the amounts give it away.
 */
import { isPaidOff, type Side, sideIn } from './statement-words'

interface Moved {
  /** The direction as read without the words. */
  read: Side
  text: string
}

/**
 * Whether the texts of a column contradict the direction of the amounts beside them. An amount that could not be read is
 * no number. `namesKinds` tells whether the column names the kinds of movements, rather than shops and people.
 */
export function areTurned(
  amounts: (number | string | null | undefined)[],
  texts: string[],
  namesKinds: boolean,
): boolean {
  const moved = amounts.flatMap((cents, at): Moved[] =>
    typeof cents === 'number' && cents ? [{ read: cents < 0 ? 'out' : 'in', text: texts[at] ?? '' }] : [],
  )
  const isRead = (side: Side) => moved.some(({ read }) => read === side)
  return isRead('in') && isRead('out') && (isPaidOffByMinus(moved) || (namesKinds && isNamedOtherwise(moved)))
}

/** Whether payments to a card have a minus, and most of what it paid for has none. */
function isPaidOffByMinus(moved: Moved[]): boolean {
  const [payments, others] = [true, false].map((isPayment) => moved.filter(({ text }) => isPaidOff(text) === isPayment))
  const isMostly = (rows: Moved[] = [], side: Side) => rows.filter(({ read }) => read === side).length > rows.length / 2
  return isMostly(payments, 'out') && isMostly(others, 'in')
}

/**
 * Whether words such as "Purchase" and "Credit" say the opposite. They have to stand on most rows: "Deposit" on a few may
 * be what a tenant paid. A single letter may mean anything.
 */
function isNamedOtherwise(moved: Moved[]): boolean {
  const told = moved.flatMap(({ read, text }) => {
    const side = /\p{L}{2}/u.test(text) && sideIn(text)
    return side ? side === read : []
  })
  return told.length > moved.length / 2 && told.filter((fits) => !fits).length >= 0.8 * told.length
}
