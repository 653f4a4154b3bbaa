/** Texts and colours for the states of jobs. */
import type { Tone } from '../frame'

export const JOB_PILL: Record<string, Tone> = { open: 'warn', done: 'ok' }

/** A percentage, such as "12%", or a dash when there is none. */
export const wholePercent = (percentage: number | null): string => (percentage === null ? '—' : `${percentage}%`)
