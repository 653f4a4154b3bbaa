/**
 * The files inside a company folder: finding the one that a caller names, reading a small one, and writing one without
 * losing the last.
 */
import { randomUUID } from 'node:crypto'
import {
  chmodSync,
  closeSync,
  existsSync,
  fsyncSync,
  lstatSync,
  mkdirSync,
  openSync,
  readlinkSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { mkdir, open, readdir, rm, stat, writeFile } from 'node:fs/promises'
import { basename, dirname, isAbsolute, join, relative, resolve, sep } from 'node:path'
import { inBackground } from '../background'
import { nameFrom } from '../input'
import { moveIntoPlace } from '../moving'
import { readOrdinary } from '../ordinary-files'

/** The company file's name in every company folder. */
export const COMPANY_FILE = 'company.orvane'

/** A path in the folder, relative to it or whole, made whole. One that leads out is refused, also through a link. */
export function pathInside(folder: string, relPath: string): string {
  const path = resolve(folder, nameFrom(relPath, 'The name of a file is needed.'))
  const found = leadsInto(folder, path) && asSpelledIn(folder, relative(folder, path))
  if (!found || !isInside(folder, found)) throw new Error(`${relPath} is not inside the company folder.`)
  return found
}

/**
 * The path of a file that may lie there under another spelling: Macs have long written "é" as an "e" and an accent, and a
 * folder that was copied from one keeps that.
 */
export function asSpelledIn(folder: string, relPath: string): string {
  const path = join(folder, relPath)
  const spellings = [path, ...['NFC', 'NFD'].map((form) => join(folder, relPath.normalize(form)))]
  return spellings.find((spelling) => existsSync(spelling)) ?? path
}

/** Whether a path is a folder or leads into it, also through a link. */
export const isInside = (folder: string, path: string): boolean => leadsInto(realPath(folder), realPath(path))

/** Whether a path is a folder or leads into it as it is written. `relative` takes letter case for what it is on the system at hand. */
export function leadsInto(folder: string, path: string): boolean {
  const way = relative(folder, path)
  return way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way)
}

const LINKS_MAX = 40

/** Follows the links on a path as far as it exists. */
function realPath(path: string, links = 0): string {
  try {
    return realpathSync.native(path)
  } catch {
    // Nothing is there yet, or it lies on one of the drives that Windows knows no real paths of.
    const folder = dirname(path)
    if (folder === path) return path
    const here = join(realPath(folder, links), basename(path))
    if (!lstatSync(here, { throwIfNoEntry: false })?.isSymbolicLink()) return here
    if (links === LINKS_MAX) throw new Error(`The links at ${path} lead in a circle.`)
    return realPath(resolve(dirname(here), readlinkSync(here)), links + 1)
  }
}

const SMALL_FILE_BYTES = 50 * 2 ** 20

/** A small file's text, empty when there is no such file. One that is there and cannot be read fails. */
export function textOfFile(path: string): string {
  try {
    return readOrdinary(path, SMALL_FILE_BYTES).toString()
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return ''
    throw error
  }
}

/** Writes beside the file and then takes its place, so that a full disk costs no good copy. */
export async function replaceFile(path: string, bytes: Uint8Array): Promise<void> {
  const folder = dirname(path)
  await mkdir(folder, { recursive: true }).catch(unlessThere(folder))
  await takeItsPlace(path, bytes)
}

async function takeItsPlace(path: string, bytes: Uint8Array): Promise<void> {
  const arriving = join(dirname(path), `.${randomUUID()}.part`)
  try {
    await writeFile(arriving, bytes, { flush: true })
    moveIntoPlace(arriving, path)
  } catch (error) {
    await rm(arriving, { force: true })
    throw error
  }
}

/** The same in a company's folder, by a relative path. Gives the whole one. */
export async function replaceFileIn(folder: string, relPath: string, bytes: Uint8Array): Promise<string> {
  const path = join(folder, relPath)
  await makeFolderIn(folder, dirname(relPath))
  await takeItsPlace(path, bytes)
  return path
}

/** Makes a folder within one that is there. That is never made anew: its drive was unplugged, and this would be another. */
export async function makeFolderIn(folder: string, relPath: string): Promise<string> {
  let path = folder
  for (const name of relPath.split(/[/\\]/)) {
    path = join(path, name)
    await mkdir(path).catch(unlessThere(path))
    if (!isInside(folder, path)) {
      throw new Error(
        `${name} leads out of the folder that it lies in, so nothing is written there. Take that link away, and try again.`,
      )
    }
  }
  return path
}

/** Why a folder could not be made matters only where there is none: Windows refuses to make the top of a drive. */
const unlessThere = (folder: string) => (error: unknown) => {
  if ((error as NodeJS.ErrnoException).code !== 'EEXIST' && !existsSync(folder)) throw error
}

/** `replaceFile` at once, for what is written within a transaction. `mode` says who may read the file. */
export function replaceFileSync(path: string, bytes: Uint8Array, mode?: number): void {
  const folder = dirname(path)
  try {
    mkdirSync(folder, { recursive: true })
  } catch (error) {
    unlessThere(folder)(error)
  }
  const arriving = join(dirname(path), `.${randomUUID()}.part`)
  try {
    writeFileSync(arriving, bytes, { flush: true, mode })
    // The system may have taken some readers off it.
    if (mode !== undefined) chmodSync(arriving, mode)
    moveIntoPlace(arriving, path)
  } catch (error) {
    rmSync(arriving, { force: true })
    throw error
  }
}

const FLUSH_EVERY_BYTES = 4 * 2 ** 20

export type Writing = (bytes: Uint8Array) => Promise<void>

/** Makes a large file piece by piece where nothing is yet. One that could not be finished is gone. */
export async function makeFile<Result>(path: string, fill: (write: Writing) => Promise<Result>): Promise<Result> {
  const file = await open(path, 'wx')
  let unflushedBytes = 0
  let whyNotWritten: unknown
  const write = async (bytes: Uint8Array) => {
    await file.writeFile(bytes)
    unflushedBytes += bytes.length
    // Whoever posts an entry waits until the disk has it, and the disk would first write all that has gathered here.
    if (unflushedBytes < FLUSH_EVERY_BYTES) return
    await file.datasync()
    unflushedBytes = 0
  }
  try {
    const result = await fill((bytes) =>
      write(bytes).catch((error) => {
        whyNotWritten = error
        throw error
      }),
    )
    await file.close()
    return result
  } catch (error) {
    await file.close().catch(() => {})
    await rm(path, { force: true }).catch(() => {})
    // The stream that was written here knows only that it was broken off.
    throw whyNotWritten ?? error
  }
}

/** Lends the path of a file that nobody looks for, and removes what is left there afterwards. */
export async function withScratch<Result>(
  folder: string,
  work: (path: string) => Promise<Result>,
  ending = '.part',
): Promise<Result> {
  const path = join(folder, `.${randomUUID()}${ending}`)
  try {
    return await work(path)
  } finally {
    await rm(path, { force: true }).catch(() => {})
  }
}

const SCRATCH = /^\.[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}\./
const ABANDONED_AFTER_MS = 24 * 60 * 60 * 1000

/** Removes the scratch files that a crash has left in a folder. */
export async function removeAbandoned(folder: string): Promise<void> {
  for (const name of (await readdir(folder)).filter((name) => SCRATCH.test(name))) {
    const path = join(folder, name)
    const isOld = ({ mtimeMs }: { mtimeMs: number }) => mtimeMs < Date.now() - ABANDONED_AFTER_MS
    if (await stat(path).then(isOld, () => false)) await rm(path, { force: true }).catch(() => {})
  }
}

/** Gives a file that is whole a name which nothing has yet. On a slow drive that takes a while, so a thread does it. */
export const takePlace = (arriving: string, path: string): Promise<void> =>
  inBackground('takeFreePlace', arriving, path)

/** `takePlace` on the thread that does it. */
export function takeFreePlace(arriving: string, path: string): void {
  if (existsSync(path)) throw new Error(`There is already a file at ${path}`)
  // After a power cut, a name without its content would pass for a backup.
  const file = openSync(arriving, 'r+')
  fsyncSync(file)
  closeSync(file)
  moveIntoPlace(arriving, path)
}
