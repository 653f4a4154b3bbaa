/** Has company files from elsewhere taken over on a thread of its own, and tells how far that has come. */
import { statSync } from 'node:fs'
import { inBackgroundUntil } from '../background'
import { journalOf } from '../ledger/storage/file-journal'

interface Way {
  from: string
  to: string
  percent: number
}

const underWay = new Set<Way>()

const WORKS = { books: 'takeOver', backup: 'takeOverBackup', look: 'takeOverToLook' } as const

/** Writes the rows of a company file into a new one, unless that is called off. The caller moves it to its place. */
export async function takenOver(
  kind: keyof typeof WORKS,
  from: string,
  to: string,
  calledOff: AbortSignal | null = null,
) {
  const way = { from, to, percent: 0 }
  underWay.add(way)
  try {
    return await inBackgroundUntil(calledOff, WORKS[kind], from, to)
  } finally {
    underWay.delete(way)
  }
}

/** How much of the books has arrived in the new file, in percent; null while none are taken over. */
export function arrivedPercent(): number | null {
  const [way] = underWay
  if (!way) return null
  const bytesIn = (file: string) => statSync(file, { throwIfNoEntry: false })?.size ?? 0
  const arrived = bytesIn(way.to) + bytesIn(journalOf(way.to))
  const percent = Math.min(Math.floor((100 * arrived) / (bytesIn(way.from) || 1)), 99)
  // The new file shrinks when its journal is written into it.
  way.percent = Math.max(way.percent, percent)
  return way.percent
}
