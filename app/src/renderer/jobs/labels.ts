/** The words and marks of jobs. */
import type { Tone } from '../frame'

export const JOB_PILL: Record<string, Tone> = { open: 'warn', done: 'ok' }

/** "12%", or a dash for the share of nothing. */
export const wholePercent = (percentage: number | null): string => (percentage === null ? '—' : `${percentage}%`)
