/** Marks cheques as printed, and renumbers them if the printer has spoiled some sheets. */
import { today } from '../../dates'
import { dayFrom, idFrom, listFrom } from '../../input'
import { type Books, transact, update } from '../../ledger/books'
import { chequeNumberFrom, goOnAfter, refuseUsedNumber } from './cheque-numbers'
import { type ChequeView, existingCheque } from './cheques'

interface PrintedRun {
  checkIds: number[]
  /** The number on the first sheet of paper, if it is not the one that was expected. */
  startNumber?: number | null
  /** The day on which they were printed; today if left out. */
  on?: string | null
}

export function markPrinted(db: Books, { checkIds, startNumber, on }: PrintedRun) {
  const run = chequesOf(db, listFrom(checkIds, 'Say which cheques were printed'))
  const day = dayFrom(on ?? today(), 'The day of printing must be a date, as YYYY-MM-DD')
  const spoiled = run.find(({ status }) => status === 'void')
  if (spoiled) throw new Error(`Cheque ${spoiled.check_number} is void.`)

  return transact(db, () => {
    const nextNumber = startNumber == null ? null : renumber(db, run, chequeNumberFrom(startNumber))
    for (const { id } of run) update(db, 'checks', id, { status: 'printed', printed_at: day })
    return { printed: run.length, nextNumber }
  })
}

/** The cheques with these ids, in the same order, each only once. */
export const chequesOf = (db: Books, ids: number[]): ChequeView[] =>
  [...new Set(ids.map((id) => idFrom(id, `No cheque ${id}`)))].map((id) => existingCheque(db, id))

/** Numbers the cheques of a run anew from `startNumber`, and returns the number after the last. */
function renumber(db: Books, run: ChequeView[], startNumber: number): number {
  const accountId = run[0]?.bank_account_id as number
  if (run.some((cheque) => cheque.bank_account_id !== accountId)) {
    throw new Error("Renumber one account's cheques at a time: two accounts are two cheque books.")
  }
  // The new numbers may overlap the old ones, which have to be unique. So the old ones become negative first, as no
  // other cheque's are.
  for (const cheque of run) update(db, 'checks', cheque.id, { check_number: -cheque.check_number })
  let number = startNumber
  for (const cheque of run.toSorted((one, other) => one.check_number - other.check_number)) {
    refuseUsedNumber(db, accountId, number)
    update(db, 'checks', cheque.id, { check_number: number })
    // The bank's statement will show the number printed on the paper.
    if (cheque.payment_id !== null) update(db, 'bill_payments', cheque.payment_id, { reference: String(number) })
    number++
  }
  return goOnAfter(db, accountId, number - 1)
}
