/** Hashes texts and files, to tell whether their content is the same. */
import { createHash, hash } from 'node:crypto'
import { openOrdinary } from './ordinary-files'

export const shaOfText = (text: unknown): string => hash('sha256', String(text))

export const shaOfBytes = (bytes: Uint8Array): string => createHash('sha256').update(bytes).digest('hex')

/** Reads the file in pieces, so that it may be of any size and other calls are answered meanwhile. */
export async function shaOfFile(path: string): Promise<string> {
  const hash = createHash('sha256')
  for await (const piece of (await openOrdinary(path)).createReadStream()) hash.update(piece)
  return hash.digest('hex')
}
