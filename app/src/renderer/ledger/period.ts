import { type Field, read } from '../frame'

/** The period typed for a statement, which would take one that runs backwards for a time without trade. */
export function readPeriod(typed: Record<'from' | 'to', Field<string>>): { from: string; to: string } {
  const period = read(typed)
  if (period.to < period.from) throw new Error('That period ends before it starts')
  return period
}
