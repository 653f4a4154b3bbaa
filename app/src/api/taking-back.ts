/** Taking back what was recorded by mistake, such as a payment or an entry. */
import { restoreRowsOf } from '../core/banking/deciding'
import { type Books, transact } from '../core/ledger/books'
import { onBooks } from './engine'

/**
 * Like `onBooks`, for an operation that reverses an entry and gives the reversal's id, by itself or as `voidEntry`.
 * What the bank told of the money waits for review again.
 */
export const takingBack = <Payload, Taken extends number | { voidEntry: number }>(
  takeBack: (db: Books, payload: Payload) => Taken,
) =>
  onBooks((db, payload: Payload) =>
    transact(db, () => {
      const taken = takeBack(db, payload)
      restoreRowsOf(db, typeof taken === 'number' ? taken : taken.voidEntry)
      return taken
    }),
  )
