/** Taking back a payment or a refund that was recorded by mistake. */
import { restoreRowsOf } from '../core/banking/deciding'
import { type Books, transact } from '../core/ledger/books'
import type { VoidOptions } from '../core/trade/voiding'
import { type ById, onBooks } from './engine'

/** The operation around a function that gives the id of the reversal. The bank row of the money waits for review again. */
export const takingBack = (voidMoney: (db: Books, id: number, options: VoidOptions) => number) =>
  onBooks((db, { id, ...options }: ById & VoidOptions) =>
    transact(db, () => {
      const reversalId = voidMoney(db, id, options)
      restoreRowsOf(db, reversalId)
      return reversalId
    }),
  )
