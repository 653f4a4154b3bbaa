/** Lets a person choose the files that they bring in. Operations that read them are then given their paths. */
import { statSync } from 'node:fs'
import { basename } from 'node:path'
import type { FilesQuestion, Host } from '../core/host'

export interface PickedFile {
  path: string
  name: string
  bytes: number
}

/** Null when nothing was chosen. */
export async function pickFiles({ chooseFiles }: Host, question: FilesQuestion): Promise<PickedFile[] | null> {
  const paths = (await chooseFiles(question)) ?? []
  return paths.length > 0 ? paths.map((path) => ({ path, name: basename(path), bytes: statSync(path).size })) : null
}

/** The first of those that were chosen. */
export const pickFile = async (host: Host, question: FilesQuestion): Promise<PickedFile | null> =>
  (await pickFiles(host, question))?.[0] ?? null
