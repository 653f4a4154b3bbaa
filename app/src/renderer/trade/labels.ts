/** The tones of the states of credit notes, those given to customers and those had from vendors. */
import type { Tone } from '../frame'

export const CREDIT_PILL: Record<string, Tone> = { issued: 'ok', entered: 'ok', void: 'bad' }
