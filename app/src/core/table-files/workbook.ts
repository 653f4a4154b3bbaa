/** Reads the sheets of an .xlsx workbook. */
import { dateFormats, sharedStrings } from './cells'
import { type TableRow, withoutEmptyColumns } from './delimited-text'
import { sameWidth, sheetReader } from './sheet'
import { openingTags } from './xml'
import { unzip } from './zip'

interface Sheet {
  name: string
  rows: TableRow[]
}

export interface WorkbookInspection {
  /** The names of all sheets, empty ones included. */
  sheetNames: string[]
  /** The name of the sheet whose rows these are. */
  sheet: string
  rows: TableRow[]
}

/**
 * Reads the sheet of this name, or else the one with the most rows that are not empty: that is most likely the table,
 * and no cover or form.
 */
export function inspectWorkbook(bytes: Buffer, { sheet: name }: { sheet?: string } = {}): WorkbookInspection {
  const { sheets } = readWorkbook(bytes)
  const usable = sheets.filter((sheet) => lengthOf(sheet) > 1)
  const [chosen] =
    name === undefined
      ? usable.toSorted((one, other) => lengthOf(other) - lengthOf(one))
      : [...usable.filter((sheet) => sheet.name === name), ...usable]
  if (!chosen) throw new Error('Every sheet in that file is empty')
  return {
    sheetNames: sheets.map((sheet) => sheet.name),
    sheet: chosen.name,
    rows: sameWidth(withoutEmptyColumns(chosen.rows)),
  }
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

/** A sheet and its path within the workbook. */
interface SheetPart {
  name: string
  path: string
}

/** The usual path of a single sheet, for workbooks that list none. */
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
