/** Marks the folder of the open company as in use by this machine, so that two machines never write to one file. */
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

/** Why the books in a folder can be read but not changed. */
export interface Obstacle {
  folderHeldBy?: FolderLock
  folderStale?: boolean
  folderMessage: string
}

export type FolderKeeper = ReturnType<typeof folderKeeper>

export function folderKeeper(machine: Holder) {
  let held: { folder: string; beating: NodeJS.Timeout } | null = null

  return {
    /** Claims a folder, or checks that this machine still has it. Returns what prevents that, or null. */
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
        // If this machine had the folder a moment ago, it still does: the mark is only out of reach for now.
        if (held?.folder === folder) return null
        return {
          folderMessage: `These books can only be looked at: this computer cannot mark them as open, which keeps others from writing to them at the same time. (${sentenceOf(error)})`,
        }
      }
      if (held?.folder !== folder) {
        const beating = setInterval(() => beat(folder, machine), BEAT_EVERY_MS)
        // `unref` lets the program end although the timer is running.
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
