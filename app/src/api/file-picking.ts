/**
 * Lets a person choose the files that they bring in. Operations that read one are told of it by a handle, so that nobody
 * but the program's own window can name a file of this computer.
 */
import { randomUUID } from 'node:crypto'
import { statSync } from 'node:fs'
import { basename } from 'node:path'
import type { FilesQuestion, Host } from '../core/host'
import { outsider } from './outsiders'

export interface PickedFile {
  /** Its handle, which stands for its path in every operation that reads it. */
  path: string
  name: string
  bytes: number
}

/** More than anybody works with at once. */
const REMEMBERED_MAX = 500
/** Where the chosen files lie, by their handles. */
const chosen = new Map<string, string>()

/** Null when nothing was chosen. */
export async function pickFiles({ chooseFiles }: Host, question: FilesQuestion): Promise<PickedFile[] | null> {
  const paths = (await chooseFiles(question)) ?? []
  return paths.length > 0
    ? paths.map((path) => ({ path: handleOf(path), name: basename(path), bytes: statSync(path).size }))
    : null
}

/** The first of those that were chosen. */
export const pickFile = async (host: Host, question: FilesQuestion): Promise<PickedFile | null> =>
  (await pickFiles(host, question))?.[0] ?? null

function handleOf(path: string): string {
  const handle = `chosen ${randomUUID()}`
  chosen.set(handle, path)
  const [oldest = handle] = chosen.keys()
  if (chosen.size > REMEMBERED_MAX) chosen.delete(oldest)
  return handle
}

/** Where the chosen file lies that a handle stands for, if it is one. */
export const pathBehind = (handle: string): string | undefined => chosen.get(handle)

/** Where the file lies that an operation was told of. Whoever asks from elsewhere can only mean one that was chosen. */
export function chosenPath(given: string): string {
  const path = pathBehind(given)
  if (path === undefined && given && outsider()) {
    throw new Error('That is no file that was chosen here. Choose it again.')
  }
  return path ?? given
}
