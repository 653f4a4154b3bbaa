/** Texts and colours for the states of purchase orders. */
import type { Tone } from '../frame'

export const PO_SAYS: Record<string, string> = {
  draft: 'not sent yet',
  sent: 'with the supplier',
  closed: 'closed',
  cancelled: 'cancelled',
}

export const PO_PILL: Record<string, Tone> = { sent: 'warn', closed: 'ok' }
