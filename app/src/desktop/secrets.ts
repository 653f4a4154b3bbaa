/** Encrypts short secrets with a key from the operating system's store. */
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { createRequire } from 'node:module'
import type { SecretStore } from '../core/host'

/** One random key encrypts all secrets. The operating system keeps it in its store for this person. */
export function createSecrets(): SecretStore {
  let kept: Buffer | undefined

  function key(): Buffer {
    if (kept) return kept
    // Loaded only when needed: if the system refuses it, the program still runs, only without stored secrets.
    const { Entry }: typeof import('@napi-rs/keyring') = createRequire(import.meta.url)('@napi-rs/keyring')
    // Otherwise Linux would use a store that forgets everything when the computer is turned off.
    const entry = new Entry('Orvane Viziv', 'secrets', { linux: { store: 'secret-service' } })
    const stored = entry.getPassword()
    const found = stored ? Buffer.from(stored, 'base64') : randomBytes(32)
    if (!stored) entry.setPassword(found.toString('base64'))
    kept = found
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

const CIPHER = 'aes-256-gcm'
const NONCE_BYTES = 12
const TAG_BYTES = 16
