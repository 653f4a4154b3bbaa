/** Reads the text of a file that a person brings in from another program. */
import { readFileSync } from 'node:fs'

/** Older desktop programs write Windows-1252, whose accented letters are no valid UTF-8. */
export function readIifText(path: unknown): string {
  if (!path || typeof path !== 'string') throw new Error('Choose a file first.')
  const bytes = readFileSync(path)
  const text = new TextDecoder().decode(bytes)
  return text.includes('\uFFFD') ? new TextDecoder('windows-1252').decode(bytes) : text
}
