/** How workbooks count: columns by letters, days from the beginning of 1900, and how far a sheet goes. */
import { addDays, daysBetween } from '../dates'

/** No sheet goes beyond column XFD. */
export const COLUMNS_MAX = 16_384
export const ROWS_MAX = 1_048_576

/** How many cells of its row stand before one: 0 before "A1", 54 before "BC7". */
export function columnOf(reference = ''): number | null {
  let column = 0
  for (const character of reference) {
    const place = Number.parseInt(character, 36) - 9
    if (!(place > 0)) break
    column = column * 26 + place
  }
  return column > 0 ? column - 1 : null
}

/** The name of a cell. The first of row 7 is "A7", the 55th "BC7". */
export function cellRef(column: number, row: number): string {
  let letters = ''
  for (let left = column; left > 0; left = Math.floor((left - 1) / 26)) {
    letters = String.fromCharCode(65 + ((left - 1) % 26)) + letters
  }
  return `${letters}${row}`
}

/** The day that a spreadsheet's number stands for, or null. Day 60 is a 29 February 1900, which never was. */
export function serialToIso(serial: number): string | null {
  const day = Math.floor(serial)
  return day < 1 || day === 60 ? null : addDays(day < 60 ? '1899-12-31' : '1899-12-30', day)
}

/** The number that stands for the day with which a text begins; null when that is no day of the calendar. */
export function excelDate(date: string): number | null {
  const days = daysBetween('1970-01-01', String(date).slice(0, 10))
  return days === null ? null : days + 25_569
}
