/**
 * The passphrase that encrypts a company's backups. The books store a record that can check it. The passphrase itself
 * is stored only if the person wants that, encrypted by this computer.
 */
import { type SecretStore, unwrapped } from '../host'
import { parsed } from '../input'
import { type Books, getMeta, setMeta, transact } from '../ledger/books'
import { type ChosenKeySettings, checkVerifier, makeVerifier } from './sealed-keys'
import { secretStrength } from './secrets'
import { backupSettings } from './settings'

/** Sets a new passphrase for future backups. Older ones still need theirs. */
export async function setBackupKey(db: Books, secret: string, chosen?: ChosenKeySettings) {
  const record = await makeVerifier(secret, chosen)
  return transact(db, () => {
    const { hasKey: replaced, keyChanges } = backupSettings(db)
    setMeta(db, 'backup_key_check', JSON.stringify(record))
    setMeta(db, 'backup_key_set_at', new Date().toISOString())
    if (replaced) setMeta(db, 'backup_key_changes', keyChanges + 1)
    // The stored passphrase is the old one, and new backups must not be encrypted with it: its printed sheet may be
    // destroyed.
    forgetKey(db)
    return { ...backupSettings(db), replaced, strength: secretStrength(secret) }
  })
}

export const checkBackupKey = (db: Books, secret: string): Promise<boolean> =>
  checkVerifier(secret, Object(parsed(getMeta(db, 'backup_key_check') ?? '')))

export function rememberKey(db: Books, secret: string, secrets?: SecretStore): void {
  if (!secrets?.available()) {
    throw new Error('This computer cannot store the passphrase securely, so it was not remembered.')
  }
  setMeta(db, 'backup_key_wrapped', secrets.encrypt(secret))
}

export const forgetKey = (db: Books): void => setMeta(db, 'backup_key_wrapped', '')

/**
 * The passphrase that this computer has stored, or null. It is used only to encrypt and decrypt, and never returned to
 * a caller.
 */
export const rememberedKey = (db: Books, secrets?: SecretStore): string | null =>
  unwrapped(getMeta(db, 'backup_key_wrapped'), secrets)
