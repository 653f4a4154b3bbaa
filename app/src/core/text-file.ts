/** Reads the text of a file that a person brings in from another program. */
import { readFileSync } from 'node:fs'

/** Older desktop programs write Windows-1252, whose accented letters are no valid UTF-8. */
export function readIifText(path: unknown): string {
  if (!path || typeof path !== 'string') throw new Error('Choose a file first.')
  const bytes = readFileSync(path)
  const text = new TextDecoder().decode(bytes)
  return text.includes('\uFFFD') ? fromWindows1252(bytes) : text
}

/** Read by hand: several versions of Node take this encoding for Latin-1, and lose its euro and its quotation marks. */
const fromWindows1252 = (bytes: Buffer): string =>
  bytes.toString('latin1').replace(/[\x80-\x9f]/g, (character) => BEYOND_LATIN_1[character.charCodeAt(0) - 0x80] ?? '')

const BEYOND_LATIN_1 = '€\x81‚ƒ„…†‡ˆ‰Š‹Œ\x8dŽ\x8f\x90‘’“”•–—˜™š›œ\x9džŸ'
