/** The settings for backups: the folder for copies outside the company's own, and whether those are encrypted. */
import { stat } from 'node:fs/promises'
import { dirname } from 'node:path'
import { isInside, leadsInto } from '../folder/files'
import { textOf } from '../input'
import { getAddress, setAddress } from '../ledger/addresses'
import { type Books, getMeta, setMeta, transact } from '../ledger/books'

export interface BackupSettings {
  /** The folder for copies outside the company's own; empty when none was chosen. */
  externalDir: string
  externalEnabled: boolean
  /** Whether the copies in that folder are encrypted. */
  encrypt: boolean
  /** Whether a passphrase was set. */
  hasKey: boolean
  keySetAt: string
  /** How often the passphrase was replaced. */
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

/**
 * The chosen folder. One inside the company's own counts as none: its copies would be lost together with the books.
 * Older versions allowed that.
 */
function externalDirOf(db: Books): string {
  const chosen = getAddress(db, 'backup_external_dir')
  // Links are not followed here, since that would wake a sleeping drive.
  return chosen && !leadsInto(dirname(db.name), chosen) ? chosen : ''
}

interface BackupChanges {
  externalDir?: string | null
  externalEnabled?: boolean | null
  encrypt?: boolean | null
}

/** Changes the settings that are given, and returns all of them. */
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

/**
 * Whether a folder exists. A missing one is never created: if its drive is unplugged, the copies would end up on this
 * disk.
 */
export const isThere = (folder: string): Promise<boolean> =>
  stat(folder).then(
    (found) => found.isDirectory(),
    () => false,
  )

/** Saves a setting after waiting for something. If the company was closed meanwhile, it is left out. */
export function keepIfOpen(db: Books, key: string, setting: string): void {
  if (db.open) setMeta(db, key, setting)
}
