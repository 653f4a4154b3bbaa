/** Reads files that a person has exported from another program. */
import { statSync } from 'node:fs'
import { readOrdinary } from './ordinary-files'

const FILE_MAX_BYTES = 100_000_000
export const FILE_TOO_LARGE = 'That file is too large to read. Export a shorter period, and choose that one.'

export function readChosenFile(path: unknown): Buffer {
  if (!path || typeof path !== 'string') throw new Error('Choose a file first.')
  const isThere = statSync(path, { throwIfNoEntry: false })
  if (!isThere) throw new Error('That file is no longer where it was chosen. Choose it again.')
  return readOrdinary(path, FILE_MAX_BYTES, FILE_TOO_LARGE)
}

export const readChosenText = (path: unknown): string => textIn(readChosenFile(path))

/** The text of a file in UTF-8 or UTF-16; otherwise in a code page, as older desktop programs write it. */
export function textIn(bytes: Buffer, fromCodePage = fromWindows1252): string {
  const text = new TextDecoder(wideEncodingOf(bytes)).decode(bytes)
  return text.includes('\uFFFD') ? fromCodePage(bytes) : text
}

/**
 * Recognises UTF-16, which spreadsheets call "Unicode text": by its first two bytes, or since every other byte is 0.
 */
function wideEncodingOf([first, second, third, fourth]: Buffer): string | undefined {
  if ((first === 0xff && second === 0xfe) || (second === 0 && fourth === 0)) return 'utf-16le'
  if ((first === 0xfe && second === 0xff) || (first === 0 && third === 0)) return 'utf-16be'
  return undefined
}

/** Decodes Windows-1252. Several versions of Node take it for Latin-1, and lose its euro sign and quotation marks. */
export function fromWindows1252(bytes: Buffer): string {
  return bytes
    .toString('latin1')
    .replace(/[\x80-\x9f]/g, (character) => BEYOND_LATIN_1[character.charCodeAt(0) - 0x80] ?? '')
}

const BEYOND_LATIN_1 = '€\x81‚ƒ„…†‡ˆ‰Š‹Œ\x8dŽ\x8f\x90‘’“”•–—˜™š›œ\x9džŸ'
