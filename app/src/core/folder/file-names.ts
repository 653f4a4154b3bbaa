/** Names for the files that people find in the company folder. */
import { textOf } from '../input'

const LONGEST = 80

/** Text as a file name: what Windows forbids becomes a hyphen, and it ends in no dot. It may come out empty. */
export const safeFileName = (text: unknown): string => cut(spelled(text).replace(/[. ]+$/, ''))

/** As `safeFileName`, for a name whose last dots belong to it. */
export const fileName = (text: unknown): string => cut(spelled(text))

/** A character that the cut has halved goes whole: the disk and the books would each write its half another way. */
const cut = (name: string): string => name.slice(0, LONGEST).replace(/\p{Cs}$/u, '')

const spelled = (text: unknown): string =>
  textOf(text)
    // One form on every system: a Mac hands over "é" as an "e" and an accent.
    .normalize()
    .replace(/[\\/:*?"<>|]/g, '-')
    // Marks that turn the direction of writing would show the rest of the name backwards.
    .replace(/\p{Bidi_Control}/gu, '')
    .replace(/\s+/g, ' ')
    .trim()

/** Where a document's page is filed in the company folder: by kind and year. */
export const filedAt = (folder: string, date: string, name: string): string =>
  `${folder}/${date.slice(0, 4)}/${name}.pdf`
