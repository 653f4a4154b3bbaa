/** Renames files where something else may look into them at the same moment. */
import { renameSync } from 'node:fs'

const TRIED_FOR_MS = 2000
const TRIED_EVERY_MS = 50

/**
 * Gives a file that is whole the name that it is to have. On Windows, a virus scanner or a synchronising folder looks
 * into each new file, and keeps it from being renamed for a moment.
 */
export function moveIntoPlace(arriving: string, path: string, triedUntil = Date.now() + TRIED_FOR_MS): void {
  try {
    renameSync(arriving, path)
  } catch (error) {
    const isHeld = /^(EPERM|EACCES|EBUSY)$/.test((error as NodeJS.ErrnoException).code ?? '')
    if (process.platform !== 'win32' || !isHeld || Date.now() > triedUntil) throw error
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, TRIED_EVERY_MS)
    moveIntoPlace(arriving, path, triedUntil)
  }
}
