/**
 * The files that cross the line between a computer that hosts and one that has joined it. What an operation makes or opens
 * goes back with its answer; what a person chooses goes over on its own, and the host works on its copy. So nobody fetches
 * a file, or names a path.
 */
import { randomUUID } from 'node:crypto'
import { createWriteStream, mkdirSync, mkdtempSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, join, parse } from 'node:path'
import type { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { isReadable } from '../core/documents/file-types'
import { safeFileName } from '../core/folder/file-names'
import type { Host } from '../core/host'

/** A file of the host, for whoever has asked for it from another computer. */
export interface Shown {
  path: string
  isOpened: boolean
}

/** The same on its way. */
export interface SentFile {
  name: string
  base64: string
  isOpened: boolean
}

/** Folders are left out: they stay where they are. */
export const pack = async (shown: Shown[]): Promise<SentFile[]> =>
  Promise.all(
    shown
      .filter(({ path }) => statSync(path, { throwIfNoEntry: false })?.isFile())
      .map(async ({ path, isOpened }) => ({
        name: basename(path),
        base64: (await readFile(path)).toString('base64'),
        isOpened,
      })),
  )

const BEGINNING = 'orvane-viziv-files-'
const DAY_MS = 86_400_000

/** A folder that only this person can read, for as long as the program runs, and the way to remove it. */
function temporaryFolder() {
  let folder: string | undefined
  return {
    get path(): string {
      folder ??= mkdtempSync(join(tmpdir(), BEGINNING))
      return folder
    },
    remove(): void {
      if (folder) removeFolder(folder)
      folder = undefined
    },
  }
}

/** Some systems let go of no file that another program still shows. It is removed when this one starts on another day. */
function removeFolder(folder: string): void {
  try {
    rmSync(folder, { recursive: true, force: true })
  } catch {}
}

/** Removes what a crash, or another program, has left of earlier days. */
export function removeLeftFiles(): void {
  for (const name of readdirSync(tmpdir())) {
    const folder = join(tmpdir(), name)
    const madeAt = name.startsWith(BEGINNING) && statSync(folder, { throwIfNoEntry: false })?.mtimeMs
    if (madeAt && madeAt < Date.now() - DAY_MS) removeFolder(folder)
  }
}

export type ReceivedFiles = ReturnType<typeof receivedFiles>

/** Where a joined computer keeps what its host has sent, until the program ends. */
export function receivedFiles({ reveal, showInFolder }: Pick<Host, 'reveal' | 'showInFolder'>) {
  const folder = temporaryFolder()
  let shownAt = 0
  /** Many that come one after the other lie side by side: to see the first is to see them all. */
  const show = (path: string) => {
    if (Date.now() - shownAt > SHOWN_AGAIN_AFTER_MS) showInFolder(path)
    shownAt = Date.now()
  }
  return {
    open(files: SentFile[]): void {
      for (const { name, base64, isOpened } of files) {
        const path = write(folder.path, nameOf(name), Buffer.from(base64, 'base64'))
        // Another computer must not start a program on this one.
        if (isOpened && isReadable(path)) reveal(path)
        else show(path)
      }
    },
    remove: folder.remove,
  }
}

const SHOWN_AGAIN_AFTER_MS = 20_000

/** Some programs let nobody write to a file that they show: it then gets a folder of its own. */
function write(folder: string, name: string, bytes: Buffer): string {
  try {
    writeFileSync(join(folder, name), bytes)
    return join(folder, name)
  } catch {
    const path = join(mkdtempSync(join(folder, 'again-')), name)
    writeFileSync(path, bytes)
    return path
  }
}

export type BroughtFiles = ReturnType<typeof broughtFiles>

/** The name that a file came under, as one that every disk takes. It keeps its ending, by which it is read. */
function nameOf(sent: string): string {
  const { name, ext } = parse(basename(sent))
  return `${safeFileName(name) || 'file'}${safeFileName(ext)}`
}

/** More than an office chooses in a day. The earliest make way: what they were chosen for is long done. */
const BROUGHT_MAX = 200

/** Where a host keeps what people at other computers have chosen, until it hosts no more. */
export function broughtFiles() {
  const folder = temporaryFolder()
  const paths = new Map<string, string>()
  return {
    /** Takes one in, and gives what it is known by. */
    async take(name: string, bytes: Readable): Promise<string> {
      const id = randomUUID()
      const path = join(folder.path, id, nameOf(name))
      mkdirSync(join(folder.path, id))
      await pipeline(bytes, createWriteStream(path))
      paths.set(id, path)
      const [earliest = id] = paths.keys()
      if (paths.size > BROUGHT_MAX) {
        paths.delete(earliest)
        rmSync(join(folder.path, earliest), { recursive: true, force: true })
      }
      return id
    },
    pathsOf: (ids: unknown): string[] => (Array.isArray(ids) ? ids.flatMap((id) => paths.get(String(id)) ?? []) : []),
    remove: folder.remove,
  }
}
