/**
 * The file that books lay in before their records were taken over into a new one. It stays beside that, under a name
 * that says so, until the new file has been backed up and somebody removes the old one.
 */
import { constants, copyFileSync, linkSync, readdirSync, rmSync, statSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'

const WHOLLY = 'Taken over into a new file'
/** Something in it is nowhere else, so nobody is asked to remove it. */
const IN_PART = 'Taken over in part'

/** Gives a file a second name. Its first one is never free, so that a power cut leaves a company there. */
export function keepBeside(file: string, isWhollyTakenOver: boolean): string {
  const time = new Date().toISOString().slice(0, -1).replace('T', ' ').replaceAll(':', '.')
  const kept = join(dirname(file), `${isWhollyTakenOver ? WHOLLY : IN_PART} ${time}.orvane`)
  try {
    linkSync(file, kept)
  } catch {
    // Memory sticks and some network drives have no second names.
    copyFileSync(file, kept, constants.COPYFILE_EXCL)
  }
  return basename(kept)
}

export interface OldFiles {
  names: string[]
  bytes: number
}

const DATED = new RegExp(`^${WHOLLY} (\\d{4}-\\d\\d-\\d\\d) (\\d\\d)\\.(\\d\\d)\\.(\\d\\d\\.\\d{3})\\.orvane$`)

/** The old files in a folder that a backup of the new one has made superfluous; null when there are none. */
export function oldFilesIn(folder: string, backedUpAt: string | undefined): OldFiles | null {
  if (!backedUpAt) return null
  const names = readdirSync(folder, { withFileTypes: true }).flatMap((found) => {
    const [name, day, hour, minute, second] = DATED.exec(found.name) ?? []
    return name && found.isFile() && `${day}T${hour}:${minute}:${second}Z` < backedUpAt ? name : []
  })
  const bytes = names.reduce((sum, name) => sum + statSync(join(folder, name)).size, 0)
  return names.length ? { names, bytes } : null
}

export function removeOldFiles(folder: string, { names }: OldFiles): void {
  for (const name of names) rmSync(join(folder, name), { force: true })
}
