/** The colours for the states of credit notes. */
import type { Tone } from '../frame'

export const CREDIT_PILL: Record<string, Tone> = { issued: 'ok', entered: 'ok', void: 'bad' }
