/** Converts between a workbook's references and numbers: columns, cells and dates. */
import { dateAfter, daysBetween } from '../dates'
import { remembering } from '../remembering'

/** The limits of a sheet in every spreadsheet program. The last column is XFD. */
export const COLUMNS_MAX = 16_384
export const ROWS_MAX = 1_048_576

/** The index of a cell's column: 0 for "A1", 54 for "BC7". */
export function columnOf(reference = ''): number | null {
  let column = 0
  for (const character of reference) {
    const place = Number.parseInt(character, 36) - 9
    if (!(place > 0)) break
    column = column * 26 + place
  }
  return column > 0 ? column - 1 : null
}

/** The reference of a cell, counted from 1: column 1 of row 7 is "A7". */
export function cellRef(column: number, row: number): string {
  let letters = ''
  for (let left = column; left > 0; left = Math.floor((left - 1) / 26)) {
    letters = String.fromCharCode(65 + ((left - 1) % 26)) + letters
  }
  return `${letters}${row}`
}

/**
 * The date behind a spreadsheet's day number; null when there is none. Spreadsheets count a 29 February 1900 as day 60,
 * which did not exist.
 */
export function serialToIso(serial: number): string | null {
  const day = Math.floor(serial)
  return day < 1 || day === 60 ? null : dateAfter(day < 60 ? '1899-12-31' : '1899-12-30', day)
}

/** The day number of a date, which may be followed by a time; null when there is no such day. */
export const excelDate = (date: string): number | null => serialOf(String(date).slice(0, 10))

/** A long sheet names the same days again and again. */
const serialOf = remembering((day) => {
  const days = daysBetween('1970-01-01', day)
  return days === null ? null : days + 25_569
})
