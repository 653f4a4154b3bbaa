/** Encrypts short secrets with a key from the operating system's store. */
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { createRequire } from 'node:module'
import type { SecretStore } from '../core/host'
import { type KeyStore, protectedKey } from './protected-key'

/**
 * One random key encrypts all secrets. The operating system keeps it in its keyring for this person. On Windows it is
 * also in a protected file, so that secrets can be read whichever of the two works.
 */
export function createSecrets(configDir: string, openKeyring = keyring): SecretStore {
  const openStores = [openKeyring, ...(process.platform === 'win32' ? [() => protectedKey(configDir)] : [])]
  let kept: Buffer | undefined

  function key(): Buffer {
    kept ??= Buffer.from(keptIn(openStores), 'base64')
    return kept
  }

  return {
    available() {
      try {
        return key().length === 32
      } catch {
        return false
      }
    },
    encrypt(text) {
      const nonce = randomBytes(NONCE_BYTES)
      const cipher = createCipheriv(CIPHER, key(), nonce)
      const sealed = Buffer.concat([cipher.update(String(text), 'utf8'), cipher.final()])
      return Buffer.concat([nonce, cipher.getAuthTag(), sealed]).toString('base64')
    },
    decrypt(wrapped) {
      const bytes = Buffer.from(wrapped, 'base64')
      const decipher = createDecipheriv(CIPHER, key(), bytes.subarray(0, NONCE_BYTES))
      decipher.setAuthTag(bytes.subarray(NONCE_BYTES, NONCE_BYTES + TAG_BYTES))
      return decipher.update(bytes.subarray(NONCE_BYTES + TAG_BYTES), undefined, 'utf8') + decipher.final('utf8')
    },
  }
}

/** The key from the first store that has it, or else a new one. Each store that works has it afterwards. */
function keptIn(openStores: (() => KeyStore)[]): string {
  const refusals: unknown[] = []
  const attempt = <Result>(act: () => Result): Result | null => {
    try {
      return act()
    } catch (error) {
      refusals.push(error)
      return null
    }
  }
  const stores = openStores.flatMap((open) => attempt(open) ?? [])
  if (!stores.length) throw refusals[0]
  const found = stores.reduce<string | null>((key, store) => key ?? attempt(store.read), null)
  // A store that only cannot be read now may have the key, so none is made in its place.
  if (!found && refusals.length > openStores.length - stores.length) throw refusals.at(-1)
  const key = found ?? randomBytes(32).toString('base64')
  const isKept = stores.map((store) => attempt(() => store.has() || Boolean(store.write(key) ?? true)))
  if (!isKept.includes(true)) throw refusals.at(-1)
  return key
}

function keyring(): KeyStore {
  // Loaded only when needed: if the system refuses it, the program still runs, only without stored secrets.
  const { Entry }: typeof import('@napi-rs/keyring') = createRequire(import.meta.url)('@napi-rs/keyring')
  // Otherwise Linux would use a store that forgets everything when the computer is turned off.
  const entry = new Entry('Orvane Viziv', 'secrets', { linux: { store: 'secret-service' } })
  return {
    has: () => Boolean(entry.getPassword()),
    read: () => entry.getPassword() || null,
    write: (key) => entry.setPassword(key),
  }
}

const CIPHER = 'aes-256-gcm'
const NONCE_BYTES = 12
const TAG_BYTES = 16
