/** A disk that a test can fill completely, and clear again. */
import { execFileSync } from 'node:child_process'
import { appendFileSync, mkdirSync, rmSync, statSync, truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Books } from '../../src/core/ledger/books'

const SIZE_MB = 20
const NO_LIMIT = 1_073_741_823

export interface SmallDisk {
  /** Whether it is a real disk, so that any file on it may find no room. */
  isReal: boolean
  /** Fills the disk until only this many bytes are free. */
  fill(db: Books, freeBytes: number): void
  clear(db: Books): void
  remove(): void
}

/**
 * Creates a disk of a few megabytes if this process has the right to. Otherwise only the company file is kept from
 * growing.
 */
export function smallDisk(folder: string): SmallDisk {
  mkdirSync(folder)
  try {
    execFileSync('mount', ['-t', 'tmpfs', '-o', `size=${SIZE_MB}m`, 'tmpfs', folder], { stdio: 'ignore' })
  } catch {
    return {
      isReal: false,
      fill: (db, freeBytes) => {
        const pages = db.pragma('page_count', { simple: true }) as number
        db.pragma(`max_page_count = ${pages + Math.floor(freeBytes / 4096)}`)
      },
      clear: (db) => void db.pragma(`max_page_count = ${NO_LIMIT}`),
      remove: () => {},
    }
  }
  const filler = join(folder, 'Holiday film.mp4')
  return {
    isReal: true,
    fill(_, freeBytes) {
      writeFileSync(filler, '')
      try {
        for (;;) appendFileSync(filler, Buffer.alloc(4096))
      } catch {}
      truncateSync(filler, Math.max(0, statSync(filler).size - freeBytes))
    },
    clear: () => rmSync(filler, { force: true }),
    remove: () => void execFileSync('umount', ['--lazy', folder]),
  }
}
