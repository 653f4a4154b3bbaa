/** The company's settings for Google Drive. Google's token is stored only in encrypted form. */
import type { SecretStore } from '../host'
import { type Books, getMeta, setMeta, transact } from '../ledger/books'

interface DriveConnection {
  /** Whether a token is stored. The person may have withdrawn the permission at Google since. */
  connected: boolean
  enabled: boolean
  folderId: string
  lastUpload: string
}

export const driveSettings = (db: Books): DriveConnection => ({
  connected: Boolean(getMeta(db, 'gdrive_refresh_wrapped')),
  enabled: getMeta(db, 'gdrive_enabled') === '1',
  folderId: getMeta(db, 'gdrive_folder_id') ?? '',
  lastUpload: getMeta(db, 'gdrive_last_upload') ?? '',
})

export function setDriveEnabled(db: Books, enabled: boolean): DriveConnection {
  if (enabled && !driveSettings(db).connected) {
    throw new Error('Connect a Google account before switching Drive copies on.')
  }
  setMeta(db, 'gdrive_enabled', enabled ? '1' : '0')
  return driveSettings(db)
}

export function rememberConnection(db: Books, refreshToken: string, secrets?: SecretStore): DriveConnection {
  if (!secrets?.available()) {
    throw new Error(
      `This computer cannot store a Google connection securely, so it has not been stored. Drive backup needs ${process.platform === 'win32' ? 'the Windows' : "the system's"} credential store.`,
    )
  }
  setMeta(db, 'gdrive_refresh_wrapped', secrets.encrypt(refreshToken))
  return driveSettings(db)
}

/** Deletes the connection here. The permission at Google remains until the person withdraws it there. */
export function forgetConnection(db: Books): DriveConnection {
  return transact(db, () => {
    setMeta(db, 'gdrive_refresh_wrapped', '')
    setMeta(db, 'gdrive_folder_id', '')
    setMeta(db, 'gdrive_enabled', '0')
    return driveSettings(db)
  })
}
