/** Taking back a payment that was recorded by mistake. */
import { restoreRowsOf } from '../core/banking/deciding'
import { type Books, transact } from '../core/ledger/books'
import type { VoidOptions } from '../core/trade/voiding'
import { type ById, onBooks } from './engine'

/** The operation around a function that gives the id of the reversal. The payment's bank row waits for review again. */
export const takingBack = (voidPayment: (db: Books, id: number, options: VoidOptions) => number) =>
  onBooks((db, { id, ...options }: ById & VoidOptions) =>
    transact(db, () => {
      const reversalId = voidPayment(db, id, options)
      restoreRowsOf(db, reversalId)
      return reversalId
    }),
  )
