/** The colours for the states of invoices, bills and credit notes. */
import type { Tone } from '../frame'

export const DOCUMENT_PILL: Record<string, Tone> = { issued: 'ok', entered: 'ok', void: 'bad' }
