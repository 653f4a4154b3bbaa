/** Lets a person choose the file that they bring in. Operations that read it are then given its path. */
import { statSync } from 'node:fs'
import { basename } from 'node:path'
import type { Host } from '../core/host'

export interface PickedFile {
  path: string
  name: string
  bytes: number
}

/** Null when nothing was chosen. */
export async function pickFile(
  { chooseFiles }: Host,
  question: Parameters<Host['chooseFiles']>[0],
): Promise<PickedFile | null> {
  const [path] = (await chooseFiles(question)) ?? []
  return path ? { path, name: basename(path), bytes: statSync(path).size } : null
}
