/** What the screens ask about payments by card. */
import type { Readings } from '../room'

export const readings: Readings = {
  'pay:status': {},
  'pay:linkFor': { payload: { invoiceId: 1 } },
  'pay:links': {},
  'pay:waiting': {},
  'pay:tieBack': {},
}
