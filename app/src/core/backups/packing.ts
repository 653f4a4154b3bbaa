/** Copies files of any size while packing or unpacking them with gzip. */
import { PassThrough } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { createGunzip, createGzip } from 'node:zlib'
import { inBackground } from '../background'
import { makeFile } from '../folder/files'
import { openOrdinary } from '../ordinary-files'

export const GZ = '.gz'

const WAYS = {
  pack: () => createGzip({ level: 9 }),
  unpack: () => createGunzip(),
  'as it is': () => new PassThrough(),
}
type Way = keyof typeof WAYS

/** Copies a file to where nothing is yet. */
export const copyFile = (way: Way, source: string, dest: string): Promise<void> =>
  inBackground('copyThrough', way, source, dest)

/** `copyFile` on the thread that does it. */
export const copyThrough = (way: Way, source: string, dest: string): Promise<void> =>
  makeFile(dest, async (write) =>
    pipeline((await openOrdinary(source)).createReadStream(), WAYS[way](), async (pieces: AsyncIterable<Buffer>) => {
      for await (const piece of pieces) await write(piece)
    }),
  )
