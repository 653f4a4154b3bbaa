/** What the screens ask about the people who share the books. */
import type { Readings } from '../room'

export const readings: Readings = {
  'users:needed': {},
  'users:list': {},
  'users:devices': {},
}
