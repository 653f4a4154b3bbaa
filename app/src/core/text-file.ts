import { readFileSync } from 'node:fs'

/** A small file's text, empty when there is no such file. One that is there and cannot be read fails. */
export function textOfFile(path: string): string {
  try {
    return readFileSync(path, 'utf8')
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return ''
    throw error
  }
}
