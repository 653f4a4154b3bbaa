/** What the screens ask about receipts from phones. */
import type { Readings } from '../room'

export const readings: Readings = {
  'phone:status': {},
  'phone:list': {},
  'phone:receipts': {},
  'phone:unmatched': {},
  'phone:suggest': { payload: { documentId: 1, amountCents: 7000 } },
}
