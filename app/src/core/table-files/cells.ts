/** Turns the cells of a workbook into text: shared strings, dates and numbers. */
import { serialToIso } from './grid'
import { openingTags } from './xml'

export interface CellFormats {
  strings: string[]
  /** Whether cells of this style show their number as a date. */
  isDate: (style: string | undefined) => boolean
  /** Added to the day numbers of a workbook: 1462 if it counts from 1904, else 0. */
  missingDays: number
}

/** The texts that cells refer to by number. One may consist of several parts, such as a word in bold. */
export function sharedStrings(xml: string): string[] {
  const strings: string[] = []
  for (const { name, text } of openingTags(xml)) {
    if (name === 'si') strings.push('')
    if (name === 't') strings.push((strings.pop() ?? '') + text)
  }
  return strings
}

/** Built-in formats for dates. Workbooks use them without defining them. */
const KNOWN_DATE_FORMATS = [14, 15, 16, 17, 18, 19, 20, 21, 22, 27, 30, 36, 45, 46, 47, 50, 57].map(String)

export function dateFormats(xml: string): CellFormats['isDate'] {
  const dates = new Set(KNOWN_DATE_FORMATS)
  let formats: string[] = []
  for (const { name, attributes } of openingTags(xml)) {
    const format = attributes.get('numFmtId') ?? '0'
    if (name === 'numFmt' && isDateFormat(attributes.get('formatCode') ?? '')) dates.add(format)
    // The formats before this tag belong to named styles, which cells do not refer to.
    if (name === 'cellXfs') formats = []
    if (name === 'xf') formats.push(format)
  }
  return (style) => dates.has(formats[Number(style)] ?? '')
}

/** Letters in brackets, in quotes or after an escaping character are not part of a date format. */
const isDateFormat = (code: string): boolean => /[ydmh]/i.test(code.replace(/\[[^[\]]*\]|"[^"]*"|[\\_*]./g, ''))

/** The text of a cell. `cell` holds the attributes of its tag. */
export function cellText(
  value: string,
  cell: Map<string, string>,
  { strings, isDate, missingDays }: CellFormats,
): string {
  const type = cell.get('t')
  // A formula that was never calculated has no value.
  if (!value) return ''
  if (type === 's') return strings[Number(value)] ?? ''
  if (type === 'b') return value === '1' ? 'TRUE' : 'FALSE'
  if (type === 'str' || type === 'e') return value
  return (isDate(cell.get('s')) ? serialToIso(Number(value) + missingDays) : null) ?? plainNumber(value)
}

/** Writes out scientific notation: 0.07 may be stored as 7.0000000000000007E-2. */
function plainNumber(stored: string): string {
  if (!/^-?\d+(\.\d+)?E[-+]?\d+$/i.test(stored)) return stored
  const number = Number(stored)
  return Math.abs(number) < 1e-6 ? number.toFixed(20) : String(number)
}
