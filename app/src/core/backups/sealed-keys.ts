/**
 * Derives the keys of encrypted backups from the passphrase, and makes the record that checks a passphrase without
 * storing it.
 */
import { createHmac, hkdfSync, randomBytes, scryptSync, timingSafeEqual } from 'node:crypto'
import { isMainThread } from 'node:worker_threads'
import { inBackground } from '../background'
import { canonicalSecret, refuseWeakSecret } from './secrets'

/** The cost of trying one passphrase, in scrypt's terms. */
export interface KeySettings {
  N: number
  r: number
  p: number
}

export const KDF: KeySettings = { N: 131_072, r: 8, p: 1 }
export const SALT_BYTES = 32
export const VERIFIER_BYTES = 16
export const MEMORY_MAX_BYTES = 256 * 2 ** 20

export const isWhole = (value: unknown, least: number, most: number): value is number =>
  Number.isInteger(value) && Number(value) >= least && Number(value) <= most

/** Whether settings from somebody else's file can be those of a backup. Others could take hours for one passphrase. */
export const isBelievable = (settings: Record<keyof KeySettings, unknown>): settings is KeySettings =>
  isWhole(settings.N, 1024, 2 ** 20) &&
  Number.isInteger(Math.log2(settings.N)) &&
  isWhole(settings.r, 1, 32) &&
  isWhole(settings.p, 1, 16)

/** Never change these: no existing backup could be opened any more, and no passphrase would be recognised. */
const ENCRYPTION_LABEL = 'orvane-viziv backup encrypt'
const VERIFIER_LABEL = 'orvane viziv right secret'
const VERIFIER_MESSAGE = 'orvane viziv backup check'

interface SealingKeys {
  encryption: Buffer
  /** Shows whether the passphrase is right, before anything is decrypted. */
  verifier: Buffer
}

/** scrypt needs a little more memory than its settings say. */
const MEMORY_BESIDE_BYTES = 2 ** 20

/**
 * Does the work that makes guessing slow. A file can ask for half a minute of it, so it runs on one of our own threads:
 * those of Node also read and write all files.
 */
export const stretchSecret = (form: string, salt: Uint8Array, settings: KeySettings): Uint8Array =>
  scryptSync(form, salt, 32, { ...settings, maxmem: MEMORY_MAX_BYTES + MEMORY_BESIDE_BYTES })

export const deriveKeys = (secret: string, salt: Buffer, settings: KeySettings): Promise<SealingKeys> =>
  keysOf(canonicalSecret(secret), salt, settings)

/** The keys that were made from a secret, by their verifier; null when it is the wrong secret. */
export async function matchingKeys(
  secret: string,
  { salt, verifier, kdf }: { salt: Buffer; verifier: Buffer; kdf: KeySettings },
): Promise<SealingKeys | null> {
  // Earlier versions took a key that was set with other dashes than "-" for a passphrase.
  for (const form of new Set([canonicalSecret(secret), secret.normalize('NFKC')])) {
    const keys = await keysOf(form, salt, kdf)
    if (timingSafeEqual(keys.verifier, verifier)) return keys
  }
  return null
}

async function keysOf(form: string, salt: Buffer, { N, r, p }: KeySettings): Promise<SealingKeys> {
  const settings = { N, r, p }
  const master = isMainThread
    ? await inBackground('stretchSecret', form, salt, settings)
    : stretchSecret(form, salt, settings)
  const keyFor = (label: string) => Buffer.from(hkdfSync('sha256', master, salt, label, 32))
  const verifier = createHmac('sha256', keyFor(VERIFIER_LABEL)).update(VERIFIER_MESSAGE).digest()
  return { encryption: keyFor(ENCRYPTION_LABEL), verifier: verifier.subarray(0, VERIFIER_BYTES) }
}

/** Other key settings than the usual ones. Weaker ones have to be allowed explicitly. */
export interface ChosenKeySettings {
  kdf?: KeySettings
  allowWeakSettings?: boolean
}

export function refuseWeakSettings({ kdf = KDF, allowWeakSettings }: ChosenKeySettings, refusal: string): void {
  const costOf = ({ N, r, p }: KeySettings) => N * r * p
  if (costOf(kdf) < costOf(KDF) && !allowWeakSettings) throw new Error(refusal)
}

/** Checks a passphrase without containing it or any key. Salt and verifier are in base64. */
interface VerifierRecord {
  salt: string
  verifier: string
  kdf: KeySettings
}

export async function makeVerifier(secret: string, chosen: ChosenKeySettings = {}): Promise<VerifierRecord> {
  refuseWeakSecret(secret)
  refuseWeakSettings(chosen, 'Refusing to record a passphrase with weaker key settings than the default.')
  const { kdf = KDF } = chosen
  const salt = randomBytes(SALT_BYTES)
  const { verifier } = await deriveKeys(secret, salt, kdf)
  return { salt: salt.toString('base64'), verifier: verifier.toString('base64'), kdf }
}

/** Whether a passphrase matches the record. A damaged record matches nothing. */
export async function checkVerifier(secret: string, record: Partial<VerifierRecord>): Promise<boolean> {
  try {
    const salt = Buffer.from(record.salt ?? '', 'base64')
    const verifier = Buffer.from(record.verifier ?? '', 'base64')
    const { kdf = KDF } = record
    if (salt.length !== SALT_BYTES || verifier.length !== VERIFIER_BYTES || !isBelievable(kdf)) return false
    return (await matchingKeys(secret, { salt, verifier, kdf })) !== null
  } catch {
    return false
  }
}
