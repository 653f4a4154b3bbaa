/** What credit notes are asked for, those given to customers and those had from vendors. */
import { textFrom } from '../input'

export const requireReason = (reason: unknown): string =>
  textFrom(reason, 'Say what the credit is for. A credit nobody explained is a credit nobody can audit').trim()
