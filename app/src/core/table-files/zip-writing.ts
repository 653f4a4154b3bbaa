/** Writes zip files. A text may come in pieces, and so be longer than a string can be. */
import { Readable } from 'node:stream'
import { buffer } from 'node:stream/consumers'
import { pipeline } from 'node:stream/promises'
import { createGzip, gunzipSync } from 'node:zlib'

export interface ZipEntry {
  name: string
  text: string | Iterable<string>
}

/** A compressed file within the zip. */
interface Packed {
  name: Buffer
  data: Buffer
  method: 0 | 8
  crc32: number
  bytes: number
}

export async function zip(entries: ZipEntry[]): Promise<Buffer> {
  const parts: Buffer[] = []
  const directory: Buffer[] = []
  let start = 0
  for (const entry of entries) {
    const packed = await pack(entry)
    const { name, data } = packed
    const local = Buffer.concat([record('PK\x03\x04', aboutOf(packed)), name, data])
    parts.push(local)
    directory.push(
      record('PK\x01\x02', [[2, 20], ...aboutOf(packed), [2, 0], [2, 0], [2, 0], [4, 0], [4, start]]),
      name,
    )
    start += local.length
  }
  const listed = Buffer.concat(directory)
  const count = entries.length
  const end = record('PK\x05\x06', [
    [2, 0],
    [2, 0],
    [2, count],
    [2, count],
    [4, listed.length],
    [4, start],
    [2, 0],
  ])
  return Buffer.concat([...parts, listed, end])
}

/** Numbers, each with its size in bytes. */
type Fields = [bytes: 2 | 4, number: number][]

const FIRST_OF_1980 = 0x21

/**
 * The fields that both records of a file share. The date is always the same, so that equal content gives equal bytes.
 */
const aboutOf = ({ name, data, method, crc32, bytes }: Packed): Fields => [
  [2, 20],
  [2, 0],
  [2, method],
  [2, 0],
  [2, FIRST_OF_1980],
  [4, crc32],
  [4, data.length],
  [4, bytes],
  [2, name.length],
  [2, 0],
]

function record(signature: string, fields: Fields): Buffer {
  const numbers = fields.map(([bytes, number]) => {
    const field = Buffer.alloc(bytes)
    field.writeUIntLE(number, 0, bytes)
    return field
  })
  return Buffer.concat([Buffer.from(signature, 'latin1'), ...numbers])
}

/** How much text is compressed at a time, in characters. */
const PIECE = 256 * 1024

function* inPieces(text: ZipEntry['text']): Generator<string> {
  let piece = ''
  for (const part of typeof text === 'string' ? [text] : text) {
    piece += part
    if (piece.length < PIECE) continue
    yield piece
    piece = ''
  }
  yield piece
}

const GZIP_HEADER_BYTES = 10
const GZIP_TRAILER_BYTES = 8

/** Compresses with gzip, since its file contains what a zip needs: the deflated data, the checksum and the size. */
async function pack({ name, text }: ZipEntry): Promise<Packed> {
  const gzip = createGzip()
  const [gzipped] = await Promise.all([buffer(gzip), pipeline(Readable.from(inPieces(text)), gzip)])
  const trailer = gzipped.length - GZIP_TRAILER_BYTES
  const crc32 = gzipped.readUInt32LE(trailer)
  const bytes = gzipped.readUInt32LE(trailer + 4)
  const deflated = gzipped.subarray(GZIP_HEADER_BYTES, trailer)
  const isShorter = deflated.length < bytes
  return {
    name: Buffer.from(name),
    data: isShorter ? deflated : gunzipSync(gzipped),
    method: isShorter ? 8 : 0,
    crc32,
    bytes,
  }
}
