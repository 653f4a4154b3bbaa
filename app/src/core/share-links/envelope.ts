/**
 * Encrypts a snapshot, so that the service which stores it cannot read it. The key is only in the link, after the "#",
 * which browsers send to no server.
 */
import { createCipheriv, randomBytes } from 'node:crypto'
import type { ShareSnapshot } from './snapshot'

/** The first bytes of every encrypted snapshot. They are authenticated with it, so no other file can pass for one. */
const MAGIC = Buffer.from('VXSHARE1')
const NONCE_BYTES = 12
const MEGABYTE = 2 ** 20
const BYTES_MAX = 2 * MEGABYTE
const CIPHER = 'aes-256-gcm'

export const generateShareKey = (): string => randomBytes(32).toString('base64url')

/**
 * Whether a text has the form of such a key. Everybody who reads the reports is shown the links, so another secret of
 * the books, put in the place of a key, must not get into one.
 */
export const isShareKey = (text: string): boolean => /^[\w-]{43}$/.test(text)

export const textOfSnapshot = (snapshot: ShareSnapshot): Buffer => Buffer.from(JSON.stringify(snapshot))

/** The result consists of the magic, a nonce, the encrypted text and its tag. */
export function sealSnapshot(snapshot: ShareSnapshot, key: string): Buffer {
  const text = textOfSnapshot(snapshot)
  if (text.length > BYTES_MAX) {
    throw new Error(
      `These reports come to ${(text.length / MEGABYTE).toFixed(1)} MB, more than a share will carry. Share a shorter period, or send the reports as files.`,
    )
  }
  const nonce = randomBytes(NONCE_BYTES)
  const cipher = createCipheriv(CIPHER, Buffer.from(key, 'base64url'), nonce).setAAD(MAGIC)
  return Buffer.concat([MAGIC, nonce, cipher.update(text), cipher.final(), cipher.getAuthTag()])
}
