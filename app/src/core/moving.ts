/** Renames files, also while another program is looking into them. */
import { renameSync } from 'node:fs'

const TRIED_FOR_MS = 2000
const TRIED_EVERY_MS = 50

/**
 * Moves a finished file to its final name. On Windows a virus scanner or a synchronising program may hold a new file
 * for a moment, so the move is tried again for two seconds.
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
