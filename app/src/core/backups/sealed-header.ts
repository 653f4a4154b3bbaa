/**
 * The unencrypted header of a `.vxb` backup. It says how to derive the keys, and nothing about the company:
 *
 *     "VXBACKUP", the version (1 byte), the length of the JSON (4 bytes, big-endian), the JSON
 */
import type { FileHandle } from 'node:fs/promises'
import { parsed } from '../input'
import { openOrdinary } from '../ordinary-files'
import { isBelievable, isWhole, type KeySettings, MEMORY_MAX_BYTES, SALT_BYTES, VERIFIER_BYTES } from './sealed-keys'

export const EXT = '.vxb'
const MAGIC = 'VXBACKUP'
const VERSION = 1
const FIXED_BYTES = 13
const JSON_MAX_BYTES = 65_536
const READ_MAX_BYTES = 71_680
export const NONCE_BASE_BYTES = 8
const CHUNK_MIN_BYTES = 1024
const CHUNK_MAX_BYTES = 64 * 2 ** 20

const beginsSealed = (bytes: Buffer): boolean => bytes.toString('latin1', 0, MAGIC.length) === MAGIC

/** Whether a file is an encrypted backup, judged by its first bytes. */
export async function isSealed(path: string): Promise<boolean> {
  const file = await openOrdinary(path)
  try {
    const { buffer } = await file.read(Buffer.alloc(MAGIC.length))
    return beginsSealed(buffer)
  } finally {
    await file.close()
  }
}

interface SealedHeader {
  salt: Buffer
  /** The beginning of every frame's nonce. */
  nonceBase: Buffer
  verifier: Buffer
  chunkBytes: number
  compressed: boolean
  kdf: KeySettings
}

/** The header as bytes. Frames are authenticated with exactly these bytes. */
export function buildHeader({ salt, nonceBase, verifier, chunkBytes, compressed, kdf }: SealedHeader): Buffer {
  const json = Buffer.from(
    JSON.stringify({
      v: VERSION,
      kdf: 'scrypt',
      N: kdf.N,
      r: kdf.r,
      p: kdf.p,
      salt: salt.toString('base64'),
      cipher: 'aes-256-gcm',
      nonce: nonceBase.toString('base64'),
      chunk: chunkBytes,
      comp: compressed ? 'gzip' : 'none',
      verifier: verifier.toString('base64'),
    }),
  )
  const fixed = Buffer.alloc(FIXED_BYTES)
  fixed.write(MAGIC)
  fixed.writeUInt8(VERSION, 8)
  fixed.writeUInt32BE(json.length, 9)
  return Buffer.concat([fixed, json])
}

export interface FoundHeader extends SealedHeader {
  version: number
  bytes: Buffer
}

/**
 * Reads the header, and checks all of it before any use: the file itself says how much memory and time its keys take.
 */
export async function readHeader(file: FileHandle): Promise<FoundHeader> {
  const { buffer, bytesRead } = await file.read(Buffer.alloc(READ_MAX_BYTES), 0, READ_MAX_BYTES, 0)
  return parseHeader(buffer.subarray(0, bytesRead))
}

export function parseHeader(start: Buffer): FoundHeader {
  insist(start.length >= FIXED_BYTES, 'That file is too short to be a Orvane backup.')
  insist(beginsSealed(start), 'That is not a Orvane encrypted backup.')
  const version = start.readUInt8(8)
  insist(version === VERSION, `That backup was written by a newer version of Orvane Viziv (format ${version}).`)
  const jsonBytes = start.readUInt32BE(9)
  insist(jsonBytes <= JSON_MAX_BYTES, "That backup's header is not believable.")
  const bytes = start.subarray(0, FIXED_BYTES + jsonBytes)
  insist(bytes.length === FIXED_BYTES + jsonBytes, "That backup's header is cut short.")

  const json = parsed(bytes.toString('utf8', FIXED_BYTES)) as Record<string, unknown>
  insist(json instanceof Object, "That backup's header is damaged.")
  const bytesOf = (key: string, length: number) => {
    const value = Buffer.from(String(json[key] ?? ''), 'base64')
    insist(value.length === length, `That backup's ${key} is the wrong size.`)
    return value
  }
  const salt = bytesOf('salt', SALT_BYTES)
  const nonceBase = bytesOf('nonce', NONCE_BASE_BYTES)
  const verifier = bytesOf('verifier', VERIFIER_BYTES)
  const { cipher, kdf, comp, chunk, N, r, p } = json
  insist(cipher === 'aes-256-gcm', `Unknown cipher ${cipher}.`)
  insist(kdf === 'scrypt', `Unknown key derivation ${kdf}.`)
  insist(comp === 'gzip' || comp === 'none', `Unknown compression ${comp}.`)
  insist(isWhole(chunk, CHUNK_MIN_BYTES, CHUNK_MAX_BYTES), "That backup's chunk size is not believable.")
  const settings = { N, r, p }
  insist(isBelievable(settings), "That backup's key settings are not believable.")
  insist(
    128 * settings.N * settings.r <= MEMORY_MAX_BYTES,
    'That backup asks for more memory to open than Orvane Viziv will use.',
  )
  return {
    version,
    bytes,
    salt,
    nonceBase,
    verifier,
    kdf: settings,
    chunkBytes: chunk,
    compressed: comp === 'gzip',
  }
}

function insist(holds: boolean, refusal: string): asserts holds {
  if (!holds) throw new Error(refusal)
}
