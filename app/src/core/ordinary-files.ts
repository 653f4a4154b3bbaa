/**
 * Opens only ordinary files, and reads no more than expected. A company's folder may come from anybody: the program
 * would wait for ever on a pipe in it, and read a device without end.
 */
import { closeSync, constants, fstatSync, lstatSync, openSync, readSync, type Stats } from 'node:fs'
import { type FileHandle, open } from 'node:fs/promises'
import { basename } from 'node:path'

/** With O_NONBLOCK, opening a pipe does not wait for somebody to write to it. Windows has no such flag. */
const TO_READ = constants.O_RDONLY | (constants.O_NONBLOCK ?? 0)
const PIECE_BYTES = 2 ** 20

export function readOrdinary(path: string, mostBytes: number, refusal = tooLarge(path)): Buffer {
  const file = openSync(path, TO_READ)
  try {
    const { size } = ordinary(fstatSync(file), path)
    const pieces: Buffer[] = []
    for (let length = 0, read = 1; read > 0; length += read) {
      if (Math.max(size, length) > mostBytes) throw new Error(refusal)
      const piece = Buffer.allocUnsafe(Math.max(size - length, 0) || PIECE_BYTES)
      read = readSync(file, piece)
      pieces.push(piece.subarray(0, read))
    }
    return Buffer.concat(pieces)
  } finally {
    closeSync(file)
  }
}

/** Opens a file for reading in pieces, whatever its size. */
export async function openOrdinary(path: string): Promise<FileHandle> {
  const file = await open(path, TO_READ)
  try {
    ordinary(await file.stat(), path)
    return file
  } catch (error) {
    await file.close()
    throw error
  }
}

/** Refuses a path that is a link or anything else but a file, before another program opens it. It may be missing. */
export function checkOrdinary(path: string): void {
  const found = lstatSync(path, { throwIfNoEntry: false })
  if (found) ordinary(found, path)
}

function ordinary(found: Stats, path: string): Stats {
  if (found.isFile()) return found
  const kind = found.isSymbolicLink() ? 'only a link' : 'no ordinary file'
  throw new Error(`${basename(path)} is ${kind}, so it was not opened.`)
}

const tooLarge = (path: string) => `${basename(path)} is too large to be what it should be, so it was not read.`
