/**
 * What people were paid in a year before the company's books were kept here. The year's wage bases and the totals of
 * contractors count it. Nothing is posted: the books began with balances that have it.
 */
import { dayFrom, priceFrom, yearFrom } from '../../input'
import { type Books, change, value } from '../../ledger/books'
import { openedOn } from '../../ledger/opening-balances'
import { existingWorker } from '../workers'

export interface EarlierPay {
  workerId: number
  year: number
  /** Cents. */
  amount: number
}

/**
 * Whether people may have been paid in the year of a day before the books were kept here: these began in the middle of
 * it, or the company came over from another program.
 */
export function mayHaveEarlierPay(db: Books, { date: asked }: { date: string }): boolean {
  const date = dayFrom(asked, 'A day, as YYYY-MM-DD')
  const year = date.slice(0, 4)
  const old = openedOn(db)?.date
  const first = old ?? value<string>(db, 'SELECT MIN(entry_date) FROM journal_entries') ?? date
  return first.startsWith(year) && (old !== undefined || first > `${year}-01-31`)
}

type OfYear = Pick<EarlierPay, 'workerId' | 'year'>

export const earlierPay = (db: Books, { workerId, year }: OfYear): number =>
  value(db, 'SELECT amount_cents FROM earlier_pay WHERE worker_id = ? AND year = ?', workerId, year) ?? 0

/** Sets the amount, in place of the one that was set before. */
export function setEarlierPay(db: Books, { workerId, year, amount }: EarlierPay): true {
  change(
    db,
    `INSERT INTO earlier_pay (worker_id, year, amount_cents) VALUES (?, ?, ?)
     ON CONFLICT (worker_id, year) DO UPDATE SET amount_cents = excluded.amount_cents`,
    existingWorker(db, workerId).id,
    yearFrom(year, 'A year, as four digits'),
    priceFrom(amount, 'What was paid has to be whole cents, zero or more'),
  )
  return true
}
