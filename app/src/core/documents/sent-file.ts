/** Reads a file that another program or an assistant sends as text in base64. */
import { textFrom } from '../input'

export interface SentFile {
  filename: string
  /** Standard or URL-safe base64, with or without padding and line breaks. A "data:" prefix is ignored. */
  base64: string
}

const MEGABYTE = 1024 * 1024
const BYTES_MAX = 12 * MEGABYTE

export function readSentFile({ filename, base64 }: SentFile): { originalName: string; buffer: Buffer } {
  const originalName = textFrom(filename, 'The file needs a name, so it can be filed under one.').trim()
  if (/[/\\]|\.\./.test(originalName)) throw new Error('A file name, not a path.')
  const sent = typeof base64 === 'string' ? base64.replace(/^data:[^,]*,/, '') : ''
  if (!sent) throw new Error('No file was sent.')
  const buffer = bytesOf(sent)
  if (!buffer.length) throw new Error('That file is empty.')
  if (buffer.length > BYTES_MAX) {
    const size = (buffer.length / MEGABYTE).toFixed(1)
    throw new Error(
      `That file is ${size} MB and the limit is 12 MB. A photograph of a receipt is well under it; something this size is probably a scan at a resolution nobody needs.`,
    )
  }
  return { originalName, buffer }
}

/** Decodes strictly: Node would skip invalid characters, and a damaged document would be stored. */
function bytesOf(base64: string): Buffer {
  const digits = base64.replace(/\s+/g, '').replace(/={1,2}$/, '')
  if (/[^\w+/-]/.test(digits) || digits.length % 4 === 1) throw new Error('That is not base64.')
  return Buffer.from(digits, 'base64')
}
