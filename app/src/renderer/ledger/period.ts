import { isDate } from '../../core/dates'
import { dateOf } from '../frame'

/**
 * The period typed for a statement, which would take one that cannot be read, or runs backwards, for a time without
 * trade. Other reports refuse those themselves.
 */
export function readPeriod(fromField: string, toField: string): { from: string; to: string } {
  const [from, to] = [dateOf(fromField), dateOf(toField)]
  if (!isDate(from) || !isDate(to)) throw new Error('A period is needed: from and to, as YYYY-MM-DD')
  if (to < from) throw new Error('That period ends before it starts')
  return { from, to }
}
