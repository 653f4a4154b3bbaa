/** Writes .xlsx workbooks. */
import { sheetXml, type Worksheet } from './sheet-writing'
import { STYLE_SHEET } from './style-sheet'
import { esc } from './xml'
import { unzip } from './zip'
import { type ZipEntry, zip } from './zip-writing'

const DECLARATION = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n'
const SCHEMAS = 'http://schemas.openxmlformats.org'
const MAIN = `xmlns="${SCHEMAS}/spreadsheetml/2006/main"`
const RELATIONSHIPS = `${SCHEMAS}/officeDocument/2006/relationships`
const PACKAGE = `${SCHEMAS}/package/2006`
const TYPES = 'application/vnd.openxmlformats'

interface WorkbookOptions {
  title?: string
  company?: string
}

/** The bytes of the workbook. The same sheets always give the same bytes. */
export async function workbook(
  sheets: Worksheet[],
  { title = '', company = '' }: WorkbookOptions = {},
): Promise<Buffer> {
  if (!sheets.length) throw new Error('A workbook needs at least one sheet.')
  const names = namesOf(sheets)
  const parts: ZipEntry[] = [
    { name: '[Content_Types].xml', text: contentTypes(sheets) },
    {
      name: '_rels/.rels',
      text: relationships([
        [`${RELATIONSHIPS}/officeDocument`, 'xl/workbook.xml'],
        [`${PACKAGE}/relationships/metadata/core-properties`, 'docProps/core.xml'],
      ]),
    },
    { name: 'docProps/core.xml', text: properties(title, company || 'Orvane Viziv') },
    { name: 'xl/workbook.xml', text: contents(names) },
    {
      name: 'xl/_rels/workbook.xml.rels',
      text: relationships([
        ...names.map((_, at): [string, string] => [`${RELATIONSHIPS}/worksheet`, `worksheets/sheet${at + 1}.xml`]),
        [`${RELATIONSHIPS}/styles`, 'styles.xml'],
      ]),
    },
    { name: 'xl/styles.xml', text: STYLES },
    ...sheets.map((sheet, at) => ({ name: `xl/worksheets/sheet${at + 1}.xml`, text: wholeSheet(sheet) })),
  ]
  return zip(parts)
}

const STYLES = `${DECLARATION}<styleSheet ${MAIN}>\n${STYLE_SHEET}\n</styleSheet>`

/** Whether a workbook is still as it was written here. Any other program that saves it writes the styles in its own way. */
export function isAsWritten(bytes: Buffer): boolean {
  try {
    return unzip(bytes)('xl/styles.xml')?.toString() === STYLES
  } catch {
    return false
  }
}

function* wholeSheet(sheet: Worksheet): Generator<string> {
  yield `${DECLARATION}<worksheet ${MAIN}>`
  yield* sheetXml(sheet)
  yield '</worksheet>'
}

/** The names of the sheets. No two may differ only in letter case. */
function namesOf(sheets: Worksheet[]): string[] {
  const names = sheets.map(({ name }, at) => safeSheetName(name, at))
  const small = names.map((name) => name.toLowerCase())
  const second = names.find((_, at) => small.indexOf(small[at] ?? '') < at)
  if (second !== undefined) throw new Error(`Two sheets are both called "${second}".`)
  return names
}

const NAME_MAX = 31

/** The name of a sheet, without characters that are not allowed. If nothing is left, the sheet is numbered. */
export const safeSheetName = (name: unknown, at = 0): string =>
  String(name ?? '')
    .replace(/[:\\/?*[\]]/g, ' ')
    .replace(/\s+/g, ' ')
    .trim()
    .slice(0, NAME_MAX) || `Sheet${at + 1}`

function contentTypes(sheets: Worksheet[]): string {
  const part = (name: string, type: string) => `<Override PartName="/${name}" ContentType="${TYPES}-${type}+xml"/>`
  const sheetml = 'officedocument.spreadsheetml'
  return `${DECLARATION}<Types xmlns="${PACKAGE}/content-types">
<Default Extension="rels" ContentType="${TYPES}-package.relationships+xml"/>
<Default Extension="xml" ContentType="application/xml"/>
${[
  part('xl/workbook.xml', `${sheetml}.sheet.main`),
  part('xl/styles.xml', `${sheetml}.styles`),
  ...sheets.map((_, at) => part(`xl/worksheets/sheet${at + 1}.xml`, `${sheetml}.worksheet`)),
  part('docProps/core.xml', 'package.core-properties'),
].join('\n')}
</Types>`
}

const relationships = (related: [type: string, target: string][]): string =>
  `${DECLARATION}<Relationships xmlns="${PACKAGE}/relationships">
${related.map(([type, target], at) => `<Relationship Id="rId${at + 1}" Type="${type}" Target="${target}"/>`).join('\n')}
</Relationships>`

const properties = (title: string, creator: string): string =>
  `${DECLARATION}<cp:coreProperties xmlns:cp="${PACKAGE}/metadata/core-properties" xmlns:dc="http://purl.org/dc/elements/1.1/">
<dc:title>${esc(title)}</dc:title><dc:creator>${esc(creator)}</dc:creator>
</cp:coreProperties>`

const contents = (names: string[]): string =>
  `${DECLARATION}<workbook ${MAIN} xmlns:r="${RELATIONSHIPS}">
<sheets>${names.map((name, at) => `<sheet name="${esc(name)}" sheetId="${at + 1}" r:id="rId${at + 1}"/>`).join('')}</sheets>
<calcPr fullCalcOnLoad="1"/>
</workbook>`
