/** Reads files from a zip, up to a limit that fits into memory. */
import { gunzipSync } from 'node:zlib'

/**
 * The limit for all data that is read from one zip, compressed and uncompressed. A file that is read twice counts
 * twice.
 */
const UNPACKED_MAX_BYTES = 256 * 1024 * 1024

export const TOO_LARGE = 'That .xlsx is too large to read: save the sheet that is needed as a workbook of its own'
const DAMAGED = 'The zip directory in that file is damaged'

interface Entry {
  isDeflated: boolean
  /** The checksum and size of the uncompressed data, from the zip's directory. */
  proof: Buffer
  packedBytes: number
  unpackedBytes: number
  /** The position of the file's own header, which its data follows. */
  start: number
}

/** Makes a function that unpacks a file by its name, and gives null when there is none. */
export function unzip(bytes: Buffer): (name: string) => Buffer | null {
  const entries = readDirectory(bytes, findEndOfCentralDirectory(bytes))
  let leftBytes = UNPACKED_MAX_BYTES
  return (name) => {
    const entry = entries.get(name)
    if (!entry) return null
    leftBytes -= entry.packedBytes + entry.unpackedBytes
    if (leftBytes < 0) throw new Error(TOO_LARGE)
    return unpack(bytes, entry)
  }
}

/** The position of the zip's last record. Only a comment may follow it. */
function findEndOfCentralDirectory(bytes: Buffer): number {
  const start = bytes.lastIndexOf('PK\x05\x06', Math.max(0, bytes.length - 22), 'latin1')
  if (bytes.length < 22 || start < 0 || start < bytes.length - 66_000) {
    throw new Error('That file is not a zip, so it is not an .xlsx either')
  }
  return start
}

function readDirectory(bytes: Buffer, end: number): Map<string, Entry> {
  const entries = new Map<string, Entry>()
  let at = bytes.readUInt32LE(end + 16)
  for (let count = bytes.readUInt16LE(end + 10); count > 0; count -= 1) {
    if (at + 46 > end || bytes.toString('latin1', at, at + 4) !== 'PK\x01\x02') throw new Error(DAMAGED)
    const method = bytes.readUInt16LE(at + 10)
    if (method !== 0 && method !== 8) {
      throw new Error(`That .xlsx uses compression this cannot read (method ${method})`)
    }
    const nameEnd = at + 46 + bytes.readUInt16LE(at + 28)
    entries.set(bytes.toString('utf8', at + 46, nameEnd), {
      isDeflated: method === 8,
      proof: Buffer.concat([bytes.subarray(at + 16, at + 20), bytes.subarray(at + 24, at + 28)]),
      packedBytes: bytes.readUInt32LE(at + 20),
      unpackedBytes: bytes.readUInt32LE(at + 24),
      start: bytes.readUInt32LE(at + 42),
    })
    at = nameEnd + bytes.readUInt16LE(at + 30) + bytes.readUInt16LE(at + 32)
  }
  return entries
}

const GZIP_HEADER = Buffer.from('1f8b0800000000000003', 'hex')

/** Unpacks a file. Its sizes are taken from the directory, since the header before the data may not have them. */
function unpack(bytes: Buffer, { isDeflated, proof, packedBytes, unpackedBytes, start }: Entry): Buffer {
  if (start + 30 > bytes.length) throw new Error(DAMAGED)
  const dataStart = start + 30 + bytes.readUInt16LE(start + 26) + bytes.readUInt16LE(start + 28)
  if (dataStart + packedBytes > bytes.length) throw new Error(DAMAGED)
  const data = bytes.subarray(dataStart, dataStart + packedBytes)
  if (!isDeflated) return data
  try {
    // Read as gzip, which verifies the checksum: a single wrong bit could change an amount.
    return gunzipSync(Buffer.concat([GZIP_HEADER, data, proof]), { maxOutputLength: Math.max(1, unpackedBytes) })
  } catch (cause) {
    throw new Error('That .xlsx is damaged: fetch or save it once more', { cause })
  }
}
