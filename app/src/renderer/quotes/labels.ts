/** Texts and colours for the states of quotes and sales orders. */
import type { Tone } from '../frame'

export const EST_PILL: Record<string, Tone> = {
  sent: 'warn',
  expired: 'bad',
  accepted: 'ok',
  declined: 'bad',
  converted: 'ok',
}
export const EST_SAYS: Record<string, string> = {
  draft: 'not sent yet',
  sent: 'waiting on them',
  expired: 'nobody answered',
  accepted: 'won',
  declined: 'lost',
  converted: 'invoiced',
}

export const SO_PILL: Record<string, Tone> = { open: 'warn', closed: 'ok' }
