/** What credit notes have in common, those given to customers and those had from vendors. */
import { textFrom } from '../input'

export const requireReason = (reason: unknown): string =>
  textFrom(reason, 'Say what the credit is for. A credit nobody explained is a credit nobody can audit').trim()

export interface CreditUsed {
  applied: number
  refunded: number
  /** Applied and refunded together. */
  used: number
  /** What can still be used. Only a note that is in the books has anything. */
  remaining: number
}

export function creditUsed(
  total: number,
  { applied, refunded }: Pick<CreditUsed, 'applied' | 'refunded'>,
  isInBooks: boolean,
): CreditUsed {
  const used = applied + refunded
  return { applied, refunded, used, remaining: isInBooks ? total - used : 0 }
}
