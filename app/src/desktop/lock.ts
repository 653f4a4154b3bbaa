/** Keeps the program from running twice with the same settings. */
import { join } from 'node:path'
import Database from 'better-sqlite3'

/**
 * Locks the settings folder, and returns the function that unlocks it. It uses SQLite's lock on an empty file, which
 * the system releases however the program ends.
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
