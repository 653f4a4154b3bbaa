/** What the cells of a workbook say, as text: its shared strings, and the formats that make a number a date. */
import { serialToIso } from './grid'
import { openingTags } from './xml'

export interface CellFormats {
  strings: string[]
  /** Whether a cell of this style shows its number as a date. */
  isDate: (style: string | undefined) => boolean
  /** What its day numbers lack: 1462 in a workbook that counts its days from 1904. */
  missingDays: number
}

/** The strings that cells share. One in several runs, such as a word in bold, is still one. */
export function sharedStrings(xml: string): string[] {
  const strings: string[] = []
  for (const { name, text } of openingTags(xml)) {
    if (name === 'si') strings.push('')
    if (name === 't') strings.push((strings.pop() ?? '') + text)
  }
  return strings
}

/** The formats that every spreadsheet program knows without being told. */
const KNOWN_DATE_FORMATS = [14, 15, 16, 17, 18, 19, 20, 21, 22, 27, 30, 36, 45, 46, 47, 50, 57].map(String)

export function dateFormats(xml: string): CellFormats['isDate'] {
  const dates = new Set(KNOWN_DATE_FORMATS)
  let formats: string[] = []
  for (const { name, attributes } of openingTags(xml)) {
    const format = attributes.get('numFmtId') ?? '0'
    if (name === 'numFmt' && isDateFormat(attributes.get('formatCode') ?? '')) dates.add(format)
    // Those before belong to named styles, which no cell points at.
    if (name === 'cellXfs') formats = []
    if (name === 'xf') formats.push(format)
  }
  return (style) => dates.has(formats[Number(style)] ?? '')
}

/** Letters in brackets or in quotes belong to no date, and neither does one behind a mark that takes it as it is. */
const isDateFormat = (code: string): boolean => /[ydmh]/i.test(code.replace(/\[[^[\]]*\]|"[^"]*"|[\\_*]./g, ''))

/** The value of a cell with these attributes. */
export function cellText(
  value: string,
  cell: Map<string, string>,
  { strings, isDate, missingDays }: CellFormats,
): string {
  const type = cell.get('t')
  // A formula that was never worked out has none.
  if (!value) return ''
  if (type === 's') return strings[Number(value)] ?? ''
  if (type === 'b') return value === '1' ? 'TRUE' : 'FALSE'
  if (type === 'str' || type === 'e') return value
  return (isDate(cell.get('s')) ? serialToIso(Number(value) + missingDays) : null) ?? plainNumber(value)
}

/** 0.07 may be kept as 7.0000000000000007E-2, which nobody reads as money. */
function plainNumber(stored: string): string {
  if (!/^-?\d+(\.\d+)?E[-+]?\d+$/i.test(stored)) return stored
  const number = Number(stored)
  return Math.abs(number) < 1e-6 ? number.toFixed(20) : String(number)
}
