/** Writes one sheet of a workbook row by row, so that a long one never has to fit into memory. */
import { sumOf } from '../ledger/money'
import { cellRef, ROWS_MAX } from './grid'
import { esc } from './xml'

export interface Worksheet {
  name?: string | null
  /** The widths of the columns, in characters. */
  columns?: number[]
  /** How many rows stay visible at the top when scrolling. */
  freeze?: number
  rows: Iterable<Cell[]>
}

/** Null, undefined and an empty text make an empty cell. */
export type Cell = Value | StyledCell
type Value = string | number | boolean | null | undefined

export interface StyledCell {
  v?: Value
  /** A look from `STYLE`. */
  s?: number
  /**
   * For a long text in the first column: how many columns it has for its lines. On one line it would make the printed
   * page wider, and so everything on it smaller.
   */
  across?: number
  /** A formula, without the equals sign. `v` is its result, shown until the spreadsheet program calculates it. */
  f?: string | null
}

export function* sheetXml({ name, columns = [], freeze, rows }: Worksheet): Generator<string> {
  yield '<sheetPr><pageSetUpPr fitToPage="1"/></sheetPr>'
  if (freeze) yield paneBelow(freeze)
  if (columns.length) yield `<cols>${columns.map(columnXml).join('')}</cols>`
  yield '<sheetData>'
  const merged: string[] = []
  let number = 0
  for (const row of rows) {
    number += 1
    if (number > ROWS_MAX) {
      throw new Error(`The sheet "${name}" would be too long for a workbook. Choose a shorter period.`)
    }
    const cells = row.map((cell, place) => cellXml(cell, place + 1, number)).join('')
    const [first] = row
    const { v, across }: StyledCell = typeof first === 'object' ? { ...first } : {}
    if (across) merged.push(`<mergeCell ref="${cellRef(1, number)}:${cellRef(across, number)}"/>`)
    const height = across ? ` ht="${heightOf(v, columns.slice(0, across))}" customHeight="1"` : ''
    if (cells) yield `<row r="${number}"${height}>${cells}</row>`
  }
  yield '</sheetData>'
  if (merged.length) yield `<mergeCells count="${merged.length}">${merged.join('')}</mergeCells>`
  // When printed, all columns fit on the width of a page.
  const isWide = sumOf(columns, (width) => width) > UPRIGHT_MAX
  yield `<pageSetup orientation="${isWide ? 'landscape' : 'portrait'}" fitToHeight="0"/>`
}

/** How many characters fit readably on the width of an upright page. */
const UPRIGHT_MAX = 110

const LINE_HEIGHT = 15
/** Columns are measured in digits, and letters are narrower on average. */
const LETTERS_PER_DIGIT = 1.2

const heightOf = (text: Value, widths: number[]): number =>
  LINE_HEIGHT * Math.ceil(String(text).length / (LETTERS_PER_DIGIT * sumOf(widths, (width) => width)))

const paneBelow = (rows: number): string =>
  `<sheetViews><sheetView workbookViewId="0"><pane ySplit="${rows}" topLeftCell="A${rows + 1}" activePane="bottomLeft" state="frozen"/></sheetView></sheetViews>`

const columnXml = (width: number, place: number): string =>
  `<col min="${place + 1}" max="${place + 1}" width="${width}" customWidth="1"/>`

function cellXml(cell: Cell, column: number, row: number): string {
  if (cell === null || cell === undefined || cell === '') return ''
  const { v, s, f }: StyledCell = typeof cell === 'object' ? cell : { v: cell }
  const { type, content } = f ? formulaXml(f, v) : valueXml(v)
  return `<c r="${cellRef(column, row)}"${s ? ` s="${s}"` : ''}${type ? ` t="${type}"` : ''}>${content}</c>`
}

/** A cell's content and its type. Numbers need no type. */
interface Content {
  type?: string
  content: string
}

function formulaXml(formula: string, result: Value): Content {
  const written = `<f>${esc(formula)}</f>`
  if (typeof result === 'string') return { type: 'str', content: `${written}<v>${textXml(result)}</v>` }
  return { content: isNumber(result) ? `${written}<v>${result}</v>` : written }
}

function valueXml(value: Value): Content {
  if (isNumber(value)) return { content: `<v>${value}</v>` }
  if (typeof value === 'boolean') return { type: 'b', content: `<v>${value ? 1 : 0}</v>` }
  return { type: 'inlineStr', content: `<is><t xml:space="preserve">${textXml(value)}</t></is>` }
}

const isNumber = (value: Value): value is number => Number.isFinite(value)

/** The longest text in a cell. Spreadsheet programs report a file with a longer one as damaged. */
const TEXT_MAX = 32_767

const textXml = (value: Value): string => esc(String(value ?? '').slice(0, TEXT_MAX))
