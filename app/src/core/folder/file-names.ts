/** Makes names for the files in the company folder. */
import { textOf } from '../input'

const NAME_MAX = 80

/**
 * A text as a file name: characters that Windows forbids become hyphens, and final dots are removed. The result may be
 * empty.
 */
export const safeFileName = (text: unknown): string => cut(spelled(text).replace(/[. ]+$/, ''))

/** Like `safeFileName`, but keeps final dots. */
export const fileName = (text: unknown): string => cut(spelled(text))

/** Removes a character that the cut has split in two: the disk and the books would write its half differently. */
const cut = (name: string): string => name.slice(0, NAME_MAX).replace(/\p{Cs}$/u, '')

const spelled = (text: unknown): string =>
  textOf(text)
    // A Mac gives "é" as an "e" and an accent. This makes it one character everywhere.
    .normalize()
    .replace(/[\\/:*?"<>|]/g, '-')
    // Characters that change the writing direction would show the rest of the name backwards.
    .replace(/\p{Bidi_Control}/gu, '')
    .replace(/\s+/g, ' ')
    .trim()

/** The path of a printed document in the company folder, by kind and year. */
export const filedAt = (folder: string, date: string, name: string): string =>
  `${folder}/${date.slice(0, 4)}/${name}.pdf`
