/** The stretch of time that a report is asked for, and the stretch of rows that a screen asks of a long list. */

/** A period, with both its ends included. An end that is missing or empty leaves it open there. */
export interface Period {
  from?: string | null
  to?: string | null
}

/** The two ends of a period, for queries to compare dates with. */
export const endsOf = ({ from, to }: Period): [first: string, last: string] => [
  isGiven(from) ? from : FIRST_DATE,
  isGiven(to) ? to : LAST_DATE,
]

/** Both ends of a period, for a report that cannot do without them. */
export function bothEnds({ from, to }: Period, refusal: string): { from: string; to: string } {
  if (!isGiven(from) || !isGiven(to)) throw new Error(refusal)
  return { from, to }
}

/** Whether a date was given. Empty text does not count. */
export const isGiven = (date: unknown): date is string => typeof date === 'string' && date !== ''

/** Text that sorts before, and after, every date. */
export const FIRST_DATE = ''
export const LAST_DATE = '~'

export interface RowRange {
  /** The most rows to give; all of them if left out. */
  limit?: number | null
  /** How many rows to skip first. */
  offset?: number | null
}

/** A range of rows as LIMIT and OFFSET take it: a limit of -1 gives all rows. */
export const rowRangeOf = ({ limit, offset }: RowRange) => ({ limit: limit ?? -1, offset: offset ?? 0 })
