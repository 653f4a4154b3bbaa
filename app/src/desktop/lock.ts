/** Keeps a second copy of the program from opening with the same settings. */
import { join } from 'node:path'
import Database from 'better-sqlite3'

/**
 * Keeps the settings folder for this one running program; gives the way to let go of it. The lock is SQLite's, on an
 * empty file, because the system itself lets go of it when a program ends, however it ends.
 */
export function holdFolder(folder: string): () => void {
  const lock = new Database(join(folder, 'open.lock'), { timeout: 0 })
  try {
    lock.exec('BEGIN EXCLUSIVE')
  } catch {
    lock.close()
    throw new Error('Orvane Viziv is already open on this computer.')
  }
  return () => lock.close()
}
