/**
 * Files on their way between a hosting computer and one that has joined it. Files that an operation makes or opens are
 * sent with its answer. Files that a person chooses are uploaded first, and the host works on its copies. So no joined
 * computer can name a path on the host.
 */
import { randomUUID } from 'node:crypto'
import { createWriteStream, mkdirSync, mkdtempSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, join, parse } from 'node:path'
import type { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { isReadable } from '../../core/documents/file-types'
import { safeFileName } from '../../core/folder/file-names'
import type { Host } from '../../core/host'
import { sumOf } from '../../core/ledger/money'
import { Full, type Hold } from './memory-limit'

/** A file of the host that an operation has opened, or only shown, for a joined computer. */
export interface Shown {
  path: string
  isOpened: boolean
}

/** The same file with its content, as it is sent. */
export interface SentFile {
  name: string
  base64: string
  isOpened: boolean
}

/** Before it is in the answer, a file is in memory as it is and as text. */
const HELD_FOR_FILE = 2

/** Reads the files for sending. Folders are left out. */
export async function pack(shown: Shown[], hold: Hold): Promise<SentFile[]> {
  const files = shown.flatMap((one) => {
    const found = statSync(one.path, { throwIfNoEntry: false })
    return found?.isFile() ? { ...one, bytes: found.size } : []
  })
  hold(HELD_FOR_FILE * sumOf(files, ({ bytes }) => bytes))
  return Promise.all(
    files.map(async ({ path, isOpened }) => ({
      name: basename(path),
      base64: (await readFile(path)).toString('base64'),
      isOpened,
    })),
  )
}

const BEGINNING = 'orvane-viziv-files-'
const DAY_MS = 86_400_000

/** A temporary folder that only this person can read. It is created when it is first needed. */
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

/** Some systems do not delete a file that another program still shows. `removeLeftFiles` then does so another day. */
function removeFolder(folder: string): void {
  try {
    rmSync(folder, { recursive: true, force: true })
  } catch {}
}

/** Removes folders that are older than a day: a crash, or a file that was still in use, has left them behind. */
export function removeLeftFiles(): void {
  for (const name of readdirSync(tmpdir())) {
    const folder = join(tmpdir(), name)
    const madeAt = name.startsWith(BEGINNING) && statSync(folder, { throwIfNoEntry: false })?.mtimeMs
    if (madeAt && madeAt < Date.now() - DAY_MS) removeFolder(folder)
  }
}

/** How much of the files from other computers is kept. Beyond that, earlier ones go, which have long been used. */
const KEPT_MAX_BYTES = 2 * 2 ** 30

/** The files that a host has sent to this computer. They are kept until the program ends. */
export function receivedFiles({ reveal, showInFolder }: Pick<Host, 'reveal' | 'showInFolder'>) {
  const folder = temporaryFolder()
  let shownAt = 0
  /** Shows a file in its folder, but only the first of several in a row: the others appear beside it. */
  const show = (path: string) => {
    if (Date.now() - shownAt > SHOWN_AGAIN_AFTER_MS) showInFolder(path)
    shownAt = Date.now()
  }
  let keptBytes = 0
  return {
    /** Opens the file of an answer. No operation brings more than one. */
    open([file]: SentFile[]): void {
      if (!file) return
      const bytes = Buffer.from(file.base64, 'base64')
      keptBytes += bytes.length
      if (keptBytes > KEPT_MAX_BYTES) {
        folder.remove()
        keptBytes = bytes.length
      }
      const path = write(folder.path, nameOf(file.name), bytes)
      // A file that could be a program is only shown, so that the host cannot start programs on this computer.
      if (file.isOpened && isReadable(path)) reveal(path)
      else show(path)
    },
    remove: folder.remove,
  }
}

const SHOWN_AGAIN_AFTER_MS = 20_000

/**
 * Writes a file. Some programs lock a file while they show it; a new one of that name then goes into a folder of its
 * own.
 */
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

/**
 * The name of a file that was sent, changed so that every disk takes it. Its extension stays, since it says how to read
 * it.
 */
function nameOf(sent: string): string {
  const { name, ext } = parse(basename(sent))
  return `${safeFileName(name) || 'file'}${safeFileName(ext)}`
}

const KEPT_MAX = 1000

interface Kept {
  path: string
  bytes: number
  isArriving: boolean
}

/** The files that people at joined computers have chosen. The host keeps them until it stops hosting. */
export function broughtFiles(mostBytes = KEPT_MAX_BYTES) {
  const folder = temporaryFolder()
  const kept = new Map<string, Kept>()
  const remove = (id: string) => {
    kept.delete(id)
    removeFolder(join(folder.path, id))
  }
  function makeRoomFor(bytes: number): void {
    const isFull = () => bytes + sumOf([...kept.values()], (file) => file.bytes) > mostBytes || kept.size >= KEPT_MAX
    for (const [earliest, { isArriving }] of kept) {
      if (!isFull()) return
      if (!isArriving) remove(earliest)
    }
    if (isFull()) throw new Full()
  }
  return {
    /** Stores an uploaded file of so many bytes, and gives the id by which a call names it. */
    async take(name: string, content: Readable, bytes: number): Promise<string> {
      makeRoomFor(bytes)
      const id = randomUUID()
      const file = { path: join(folder.path, id, nameOf(name)), bytes, isArriving: true }
      kept.set(id, file)
      try {
        mkdirSync(join(folder.path, id))
        await pipeline(content, createWriteStream(file.path))
      } catch (error) {
        remove(id)
        throw error
      }
      file.isArriving = false
      return id
    },
    pathsOf: (ids: unknown): string[] =>
      Array.isArray(ids) ? ids.flatMap((id) => kept.get(String(id))?.path ?? []) : [],
    remove: folder.remove,
  }
}
