/** Reads the sheets of an .xlsx workbook. */
import { dateFormats, sharedStrings } from './cells'
import type { TableRow } from './delimited-text'
import { sameWidth, sheetReader } from './sheet'
import { openingTags } from './xml'
import { unzip } from './zip'

export interface Sheet {
  name: string
  rows: TableRow[]
}

export interface WorkbookInspection {
  /** Every sheet's name, also of those with nothing in them. */
  sheetNames: string[]
  /** The name of the sheet that was chosen. */
  sheet: string
  rows: TableRow[]
}

/** Takes the sheet of a name, or else the longest: a cover has few rows, and a form many empty ones. */
export function inspectWorkbook(bytes: Buffer, { sheet: name }: { sheet?: string } = {}): WorkbookInspection {
  const { sheets } = readWorkbook(bytes)
  const usable = sheets.filter((sheet) => lengthOf(sheet) > 1)
  const [chosen] =
    name === undefined
      ? usable.toSorted((one, other) => lengthOf(other) - lengthOf(one))
      : [...usable.filter((sheet) => sheet.name === name), ...usable]
  if (!chosen) throw new Error('Every sheet in that file is empty')
  return { sheetNames: sheets.map((sheet) => sheet.name), sheet: chosen.name, rows: sameWidth(chosen.rows) }
}

const lengthOf = ({ rows }: Sheet): number => rows.filter(({ cells }) => cells.length > 0).length

export function readWorkbook(bytes: Buffer): { sheets: Sheet[] } {
  const unpack = unzip(bytes)
  const partOf = (path: string) => unpack(`xl/${path}`)?.toString() ?? ''
  const { sheets, missingDays } = readContents(partOf('workbook.xml'), partOf('_rels/workbook.xml.rels'))
  if (sheets.length === 0 && partOf(ONLY_SHEET.path)) sheets.push(ONLY_SHEET)
  if (sheets.length === 0) throw new Error('That .xlsx has no sheets this can read')
  const rowsOf = sheetReader({
    strings: sharedStrings(partOf('sharedStrings.xml')),
    isDate: dateFormats(partOf('styles.xml')),
    missingDays,
  })
  return { sheets: sheets.map(({ name, path }) => ({ name, rows: rowsOf(partOf(path)) })) }
}

/** Where a sheet lies in the workbook's folder. */
interface SheetPart {
  name: string
  path: string
}

/** The sheet of a workbook that lists none. */
const ONLY_SHEET: SheetPart = { name: 'Sheet1', path: 'worksheets/sheet1.xml' }

function readContents(workbook: string, relationships: string): { sheets: SheetPart[]; missingDays: number } {
  const paths = new Map<string | undefined, string | undefined>()
  for (const { attributes } of openingTags(relationships)) {
    paths.set(attributes.get('Id'), attributes.get('Target')?.replace(/^(\/?xl\/)?(\.\/)?/, ''))
  }
  const sheets: SheetPart[] = []
  let missingDays = 0
  for (const { name, attributes } of openingTags(workbook)) {
    if (name === 'sheet') {
      sheets.push({ name: attributes.get('name') ?? '', path: paths.get(attributes.get('id')) ?? '' })
    }
    if (name === 'workbookPr' && /^(1|true)$/.test(attributes.get('date1904') ?? '')) missingDays = 1462
  }
  return { sheets, missingDays }
}
