/**
 * The passphrase of a company's sealed copies. The books keep a record that proves it, and the passphrase itself only as
 * this computer's secret store has wrapped it, where the person wants that.
 */
import { type SecretStore, unwrapped } from '../host'
import { parsed } from '../input'
import { type Books, getMeta, setMeta, transact } from '../ledger/books'
import { type ChosenKeySettings, checkVerifier, makeVerifier } from './sealed-keys'
import { secretStrength } from './secrets'
import { backupSettings } from './settings'

/** Records another passphrase. It seals what is copied from now on; older copies keep theirs. */
export async function setBackupKey(db: Books, secret: string, chosen?: ChosenKeySettings) {
  const record = await makeVerifier(secret, chosen)
  return transact(db, () => {
    const { hasKey: replaced, keyChanges } = backupSettings(db)
    setMeta(db, 'backup_key_check', JSON.stringify(record))
    setMeta(db, 'backup_key_set_at', new Date().toISOString())
    if (replaced) setMeta(db, 'backup_key_changes', keyChanges + 1)
    // What is remembered is the one before, whose sheet the person may destroy.
    forgetKey(db)
    return { ...backupSettings(db), replaced, strength: secretStrength(secret) }
  })
}

/** Whether a passphrase is the recorded one. */
export const checkBackupKey = (db: Books, secret: string): Promise<boolean> =>
  checkVerifier(secret, Object(parsed(getMeta(db, 'backup_key_check') ?? '')))

export function rememberKey(db: Books, secret: string, secrets?: SecretStore): void {
  if (!secrets?.available()) {
    throw new Error('This computer cannot store the passphrase securely, so it was not remembered.')
  }
  setMeta(db, 'backup_key_wrapped', secrets.encrypt(secret))
}

export const forgetKey = (db: Books): void => setMeta(db, 'backup_key_wrapped', '')

/** The passphrase that this computer remembers, or null. It goes into sealing and opening, and to nobody outside. */
export const rememberedKey = (db: Books, secrets?: SecretStore): string | null =>
  unwrapped(getMeta(db, 'backup_key_wrapped'), secrets)
