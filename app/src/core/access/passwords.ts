/** Hashes passwords with scrypt. Each hash names its own cost, so the cost can be raised and old hashes still work. */
import { randomBytes, type ScryptOptions, scrypt, scryptSync, timingSafeEqual } from 'node:crypto'
import { promisify } from 'node:util'
import { wholeNumber } from '../input'

const PASSWORD_MIN = 8

export const SCRYPT = { N: 32768, r: 8, p: 1, keylen: 32 }

const MEMORY_MAX_BYTES = 256 * 1024 * 1024

/**
 * The highest cost of a hash that is checked. Somebody else's company file may hold one that would take hours, and
 * everybody who wants to sign in would wait for it.
 */
const COST_MAX = 32 * SCRYPT.N * SCRYPT.r * SCRYPT.p

const derive = promisify<string, Buffer, number, ScryptOptions, Buffer>(scrypt)

export function checkedPassword(plain: string): string {
  if (plain.length < PASSWORD_MIN) throw new Error(`A password needs at least ${PASSWORD_MIN} characters.`)
  return plain
}

/** Gives "scrypt", the cost (N, r and p), the salt and the key, joined by "$". */
export function hashPassword(plain: string, cost = SCRYPT): string {
  const salt = randomBytes(16)
  return written(cost, salt, scryptSync(plain, salt, cost.keylen, { ...cost, maxmem: MEMORY_MAX_BYTES }))
}

/**
 * Whether a password matches a hash. An unreadable hash matches nothing. Checking is slow on purpose, so it runs on
 * another thread.
 */
export async function checkPassword(plain: string, stored: string): Promise<boolean> {
  const fields = typeof stored === 'string' ? stored.split('$') : []
  if (fields.length !== 6 || fields[0] !== 'scrypt') return false
  const [N, r, p] = fields.slice(1, 4).map(wholeNumber)
  const [salt, key] = fields.slice(4).map((field) => Buffer.from(field, 'base64'))
  // An empty key would match every password.
  if (!salt || !key || salt.length < 8 || key.length < 16) return false
  if (!N || !r || !p || N < 2 || r < 1 || p < 1 || N * r * p > COST_MAX) return false
  try {
    return timingSafeEqual(await derive(plain, salt, key.length, { N, r, p, maxmem: MEMORY_MAX_BYTES }), key)
  } catch {
    return false
  }
}

/**
 * A hash to check when there is no such user. Signing in then takes as long as with a wrong password, and does not
 * reveal which names exist.
 */
export const NOBODYS_HASH = written(SCRYPT, Buffer.alloc(16), Buffer.alloc(SCRYPT.keylen))

function written({ N, r, p }: typeof SCRYPT, salt: Buffer, key: Buffer): string {
  return ['scrypt', N, r, p, salt.toString('base64'), key.toString('base64')].join('$')
}
