/**
 * The files inside a company folder: finding the one that a caller names, reading a small one, and writing one without
 * losing the last.
 */
import { randomUUID } from 'node:crypto'
import { mkdirSync, readFileSync, realpathSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { mkdir, rm, writeFile } from 'node:fs/promises'
import { basename, dirname, isAbsolute, join, relative, resolve, sep } from 'node:path'
import { textOf } from '../input'

/** The company file's name in every company folder. */
export const COMPANY_FILE = 'company.orvane'

/** A path in the folder, relative to it or whole, made whole. One that leads out is refused, also through a link. */
export function pathInside(folder: string, relPath: string): string {
  const path = resolve(folder, textOf(relPath))
  if (!leadsInto(folder, path) || !leadsInto(realPath(folder), realPath(path))) {
    throw new Error(`${relPath} is not inside the company folder.`)
  }
  return path
}

/** `relative` takes letter case for what it is on the system at hand. */
function leadsInto(folder: string, path: string): boolean {
  const way = relative(folder, path)
  return way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way)
}

/** Follows the links on a path as far as it exists. */
function realPath(path: string): string {
  try {
    return realpathSync.native(path)
  } catch (error) {
    if (dirname(path) === path) throw error
    return join(realPath(dirname(path)), basename(path))
  }
}

/** A small file's text, empty when there is no such file. One that is there and cannot be read fails. */
export function textOfFile(path: string): string {
  try {
    return readFileSync(path, 'utf8')
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return ''
    throw error
  }
}

/** Writes beside the file and then takes its place, so that a full disk costs no good copy. */
export async function replaceFile(path: string, bytes: Uint8Array): Promise<void> {
  await mkdir(dirname(path), { recursive: true })
  const arriving = join(dirname(path), `.${randomUUID()}.part`)
  try {
    await writeFile(arriving, bytes, { flush: true })
    moveIntoPlace(arriving, path)
  } catch (error) {
    await rm(arriving, { force: true })
    throw error
  }
}

/** The same at once, for what is written within a transaction. */
export function replaceFileSync(path: string, bytes: Uint8Array): void {
  mkdirSync(dirname(path), { recursive: true })
  const arriving = join(dirname(path), `.${randomUUID()}.part`)
  try {
    writeFileSync(arriving, bytes, { flush: true })
    moveIntoPlace(arriving, path)
  } catch (error) {
    rmSync(arriving, { force: true })
    throw error
  }
}

const TRIED_FOR_MS = 2000
const TRIED_EVERY_MS = 50

/**
 * Gives a file that is whole the name that it is to have. On Windows, a virus scanner or a synchronising folder looks
 * into each new file, and keeps it from being renamed for a moment.
 */
export function moveIntoPlace(arriving: string, path: string, triedUntil = Date.now() + TRIED_FOR_MS): void {
  try {
    renameSync(arriving, path)
  } catch (error) {
    const isHeld = /^(EPERM|EACCES|EBUSY)$/.test((error as NodeJS.ErrnoException).code ?? '')
    if (process.platform !== 'win32' || !isHeld || Date.now() > triedUntil) throw error
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, TRIED_EVERY_MS)
    moveIntoPlace(arriving, path, triedUntil)
  }
}
