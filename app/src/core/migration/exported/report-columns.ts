/** Finds the columns of QuickBooks' reports, and recognises their rows with totals. */
import { normalise } from '../../table-files/headings'

/** Reads the text of a column from a row, without the blanks around it. */
export type Column = (cells: string[]) => string

/** Finds the column whose heading is one of the words, or else begins with one. */
export function columnUnder(headings: string[], words: string[]): Column | undefined {
  const place = columnIndex(headings, words)
  return place < 0 ? undefined : columnAt(place)
}

/** The index of that column; -1 when there is none. "Account #" is the column of account numbers, not of accounts. */
export function columnIndex(headings: string[], words: string[]): number {
  const names = headings.map((heading) => normalise(heading.replace('#', ' number')))
  const called = names.findIndex((name) => words.includes(name))
  return called >= 0 ? called : names.findIndex((name) => words.some((word) => name.startsWith(word)))
}

export const columnAt =
  (place: number): Column =>
  (cells) =>
    (cells[place] ?? '').trim()

export const isTotal = (label = ''): boolean => /^totals?\b/.test(normalise(label))

/** The headings that a file has, for a sentence on those that it lacks. */
export const listed = (headings: string[], none: string): string => headings.filter(Boolean).join(', ') || none

export const NO_HEADINGS = { line: 1, what: 'no column headings could be found in this file' }
