/** What a check before closing is: it finds what is unfinished, and has the words for it. */
import type { Books } from '../../ledger/books'
import type { Unshown } from '../reconciliation/unshown'

export interface Check {
  /** Finds all of it, or only as many as are listed where `count` tells how many there are. */
  find(db: Books, period: ClosingPeriod): Found[]
  count?(db: Books, period: ClosingPeriod): number
  /** The label for a single item, and the words after the number of several. */
  one: string
  more: string
  /** May tell what all of it comes to. */
  detail: string | ((sum: string, period: ClosingPeriod) => string)
  /** The screen on which the person can deal with it. */
  screen:
    | 'reconcile'
    | 'invoices'
    | 'bills'
    | 'orders'
    | 'journal'
    | 'accounts'
    | 'banking'
    | 'stock'
    | 'recurring'
    | 'payroll'
    | 'assets'
}

/** The most items that a warning lists. */
export const LISTED_MAX = 50

export interface ClosingPeriod {
  /** The day through which the books are closed already; empty if they are not. */
  after: string
  through: string
  /** Smaller amounts need no receipt. */
  thresholdCents: number
  /** What finished statements show otherwise than the books, or not at all. */
  differing: Unshown[]
}

export interface Found {
  id: number
  date: string | null
  what: string
  /** What it comes to, which follows its words. */
  cents?: number
}
