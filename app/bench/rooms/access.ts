import type { Readings } from '../room'

export const readings: Readings = {
  'users:needed': {},
  'users:list': {},
  'users:devices': {},
}
