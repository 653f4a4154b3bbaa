/** Names for the files that people find in the company folder. */
import { textOf } from '../input'

const LONGEST = 80

/** Text as a file name: what Windows forbids becomes a hyphen, and it ends in no dot. It may come out empty. */
export const safeFileName = (text: unknown): string =>
  spelled(text)
    .replace(/[. ]+$/, '')
    .slice(0, LONGEST)

/** As `safeFileName`, for a name whose last dots belong to it. */
export const fileName = (text: unknown): string => spelled(text).slice(0, LONGEST)

const spelled = (text: unknown): string =>
  textOf(text)
    .replace(/[\\/:*?"<>|]/g, '-')
    .replace(/\s+/g, ' ')
    .trim()

/** Where a document's page is filed in the company folder: by kind and year. */
export const filedAt = (folder: string, date: string, name: string): string =>
  `${folder}/${date.slice(0, 4)}/${name}.pdf`
