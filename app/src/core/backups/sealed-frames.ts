/**
 * The encrypted part of a backup, which follows its header. It consists of frames: a length (4 bytes, big-endian),
 * flags (1 byte), the ciphertext and its tag. The first frame holds the manifest, the others the books. Each one is
 * authenticated together with the header, its kind, number and flags, so a file that was cut, reordered or joined from
 * two does not open.
 */
import { createCipheriv, createDecipheriv } from 'node:crypto'

export const FRAME_HEAD = 5
export const TAG_BYTES = 16
const CIPHER = 'aes-256-gcm'

/** What all frames of a file share. */
export interface Seal {
  header: Buffer
  nonceBase: Buffer
  encryption: Buffer
}

export interface FramePlace {
  kind: 'manifest' | 'data'
  counter: number
  /** 1 for the last frame, 0 for all others. */
  flags: number
}

export const isLast = (flags: number): boolean => (flags & 1) === 1

const LABELS = { manifest: 'M', data: 'D' }

export function sealFrame(seal: Seal, place: FramePlace, plain: Uint8Array): Buffer {
  const cipher = createCipheriv(CIPHER, seal.encryption, nonceOf(seal, place))
  cipher.setAAD(surroundings(seal, place))
  const head = Buffer.alloc(FRAME_HEAD)
  head.writeUInt32BE(plain.length)
  head.writeUInt8(place.flags, 4)
  return Buffer.concat([head, cipher.update(plain), cipher.final(), cipher.getAuthTag()])
}

export function openFrame(seal: Seal, place: FramePlace, sealed: Buffer): Buffer {
  const decipher = createDecipheriv(CIPHER, seal.encryption, nonceOf(seal, place), { authTagLength: TAG_BYTES })
  decipher.setAAD(surroundings(seal, place))
  decipher.setAuthTag(sealed.subarray(-TAG_BYTES))
  const plain = decipher.update(sealed.subarray(0, -TAG_BYTES))
  try {
    return Buffer.concat([plain, decipher.final()])
  } catch {
    throw new Error('That backup is damaged, or was tampered with, and cannot be opened. Use another copy.')
  }
}

const nonceOf = ({ nonceBase }: Seal, { counter }: FramePlace): Buffer => Buffer.concat([nonceBase, numbered(counter)])

const surroundings = ({ header }: Seal, { kind, counter, flags }: FramePlace): Buffer =>
  Buffer.concat([header, Buffer.from(LABELS[kind]), numbered(counter), Buffer.of(flags)])

/** The number as bytes. It fails beyond 32 bits, so that no nonce is ever used twice. */
function numbered(counter: number): Buffer {
  if (counter > 0xffffffff) throw new Error('This backup is too large for one file.')
  const bytes = Buffer.alloc(4)
  bytes.writeUInt32BE(counter)
  return bytes
}
