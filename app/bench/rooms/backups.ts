/** Makes a backup, and asks for the state of all kinds of copies. */
import type { Task } from '../measure'
import type { Place, Readings } from '../room'

export const readings: Readings = {
  'backup:status': {},
  'backup:list': { payload: {} },
  'backup:key:status': {},
  'cloud:status': {},
  'drive:status': {},
}

export const works = ({ ask }: Place): Task[] => [
  { what: 'A backup', work: () => ask('company:backup'), atMost: { ms: 20_000 }, turns: 1 },
]
