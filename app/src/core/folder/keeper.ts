/** Keeps the folder of the open company marked as this machine's, so that two machines never write to one file. */
import { sentenceOf } from '../failures'
import {
  BEAT_EVERY_MS,
  beat,
  type FolderLock,
  type Holder,
  heldMessage,
  isOwn,
  readLock,
  releaseLock,
  takeLock,
} from './lock'

/** Why the books of a folder can be looked at but not written to. */
export interface Obstacle {
  folderHeldBy?: FolderLock
  folderStale?: boolean
  folderMessage: string
}

export type FolderKeeper = ReturnType<typeof folderKeeper>

export function folderKeeper(machine: Holder) {
  let held: { folder: string; beating: NodeJS.Timeout } | null = null

  return {
    /** Takes a folder, or makes sure that it is still this machine's. Gives what is in the way, or null. */
    hold(folder: string): Obstacle | null {
      try {
        const lock = readLock(folder)
        if (held?.folder === folder && lock && isOwn(lock, machine)) return null
        const taken = takeLock(folder, machine)
        if (!taken.ok) {
          const { held: folderHeldBy, stale: folderStale } = taken
          return { folderHeldBy, folderStale, folderMessage: heldMessage(folderHeldBy, folderStale) }
        }
      } catch (error) {
        // What was this machine's a moment ago still is when its mark is only out of reach for now.
        if (held?.folder === folder) return null
        return {
          folderMessage: `These books can only be looked at: this computer cannot mark them as open, which keeps others from writing to them at the same time. (${sentenceOf(error)})`,
        }
      }
      if (held?.folder !== folder) {
        const beating = setInterval(() => beat(folder, machine), BEAT_EVERY_MS)
        // The program may end while the heart still beats.
        held = { folder, beating: beating.unref() }
      }
      return null
    },

    letGo(): void {
      if (!held) return
      clearInterval(held.beating)
      releaseLock(held.folder, machine)
      held = null
    },
  }
}
