/** Where a company's copies go, and whether they are sealed on the way. */
import { stat } from 'node:fs/promises'
import { dirname } from 'node:path'
import { isInside, leadsInto } from '../folder/files'
import { textOf } from '../input'
import { getAddress, setAddress } from '../ledger/addresses'
import { type Books, getMeta, setMeta, transact } from '../ledger/books'

export interface BackupSettings {
  /** The folder outside the company's own; empty when none was chosen. */
  externalDir: string
  externalEnabled: boolean
  /** Whether copies are sealed before they go there. */
  encrypt: boolean
  /** Whether a passphrase is recorded. */
  hasKey: boolean
  keySetAt: string
  /** How often a recorded passphrase was replaced. */
  keyChanges: number
}

export const backupSettings = (db: Books): BackupSettings => ({
  externalDir: externalDirOf(db),
  externalEnabled: getMeta(db, 'backup_external_enabled') === '1',
  encrypt: getMeta(db, 'backup_encrypt') === '1',
  hasKey: Boolean(getMeta(db, 'backup_key_check')),
  keySetAt: getMeta(db, 'backup_key_set_at') ?? '',
  keyChanges: Number(getMeta(db, 'backup_key_changes') ?? 0),
})

/** A folder of the books' own was once accepted. It counts as none: what lies there is lost together with them. */
function externalDirOf(db: Books): string {
  const chosen = getAddress(db, 'backup_external_dir')
  // Only as it is written: to follow its links, a drive that sleeps would have to wake up first.
  return chosen && !leadsInto(dirname(db.name), chosen) ? chosen : ''
}

export interface BackupChanges {
  externalDir?: string | null
  externalEnabled?: boolean | null
  encrypt?: boolean | null
}

/** Changes what is given and leaves the rest, so nothing given only reads. */
export function setBackupSettings(db: Books, { externalDir, externalEnabled, encrypt }: BackupChanges): BackupSettings {
  return transact(db, () => {
    if (encrypt && !backupSettings(db).hasKey) {
      throw new Error('Set a backup passphrase before switching encryption on.')
    }
    if (externalDir && isInside(dirname(db.name), externalDir)) {
      throw new Error(
        "That folder lies in the books' own, so its copies would be lost together with them. Choose one outside it, best on another drive.",
      )
    }
    const keep = (key: string, isOn?: boolean | null) => (isOn ?? null) !== null && setMeta(db, key, isOn ? '1' : '0')
    if ((externalDir ?? null) !== null) setAddress(db, 'backup_external_dir', textOf(externalDir))
    keep('backup_external_enabled', externalEnabled)
    keep('backup_encrypt', encrypt)
    return backupSettings(db)
  })
}

/** Whether a folder is there. Nothing is ever made in its place: an unplugged drive would come to lie on this computer's. */
export const isThere = (folder: string): Promise<boolean> =>
  stat(folder).then(
    (found) => found.isDirectory(),
    () => false,
  )

/** Keeps what came to be known after a wait. The company may have been closed meanwhile, which undoes nothing. */
export function keepIfOpen(db: Books, key: string, setting: string): void {
  if (db.open) setMeta(db, key, setting)
}
