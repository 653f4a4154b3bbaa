/** Keeps passwords as scrypt hashes. Each hash carries its own cost, so that the cost can rise and old ones still check. */
import { randomBytes, type ScryptOptions, scrypt, scryptSync, timingSafeEqual } from 'node:crypto'
import { promisify } from 'node:util'
import { wholeNumber } from '../input'

export const PASSWORD_MIN = 8

export const SCRYPT = { N: 32768, r: 8, p: 1, keylen: 32 }

const MEMORY_MAX_BYTES = 256 * 1024 * 1024

const derive = promisify<string, Buffer, number, ScryptOptions, Buffer>(scrypt)

/** Refuses a password that is too short to keep. */
export function checkedPassword(plain: string): string {
  if (plain.length < PASSWORD_MIN) throw new Error(`A password needs at least ${PASSWORD_MIN} characters.`)
  return plain
}

/** "scrypt", the cost N, r and p, the salt and the key, joined by "$". */
export function hashPassword(plain: string, cost = SCRYPT): string {
  const salt = randomBytes(16)
  return written(cost, salt, scryptSync(plain, salt, cost.keylen, { ...cost, maxmem: MEMORY_MAX_BYTES }))
}

/**
 * Whether a typed password is the one that was hashed. A hash that cannot be read matches nothing. It takes long on
 * purpose, so it is done beside this thread, which answers everybody.
 */
export async function checkPassword(plain: string, stored: string): Promise<boolean> {
  const fields = typeof stored === 'string' ? stored.split('$') : []
  if (fields.length !== 6 || fields[0] !== 'scrypt') return false
  const [N, r, p] = fields.slice(1, 4).map(wholeNumber)
  const [salt, key] = fields.slice(4).map((field) => Buffer.from(field, 'base64'))
  // An empty key would match whatever is typed.
  if (!salt || !key || salt.length < 8 || key.length < 16) return false
  if (!N || !r || !p || N < 2 || r < 1 || p < 1) return false
  try {
    return timingSafeEqual(await derive(plain, salt, key.length, { N, r, p, maxmem: MEMORY_MAX_BYTES }), key)
  } catch {
    return false
  }
}

/** A hash that costs as much to check as any other. For a name that nobody has, so that the wait gives nothing away. */
export const NOBODYS_HASH = written(SCRYPT, Buffer.alloc(16), Buffer.alloc(SCRYPT.keylen))

function written({ N, r, p }: typeof SCRYPT, salt: Buffer, key: Buffer): string {
  return ['scrypt', N, r, p, salt.toString('base64'), key.toString('base64')].join('$')
}
