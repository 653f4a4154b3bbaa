/** The columns of lists and tables, and their widths. */
import { type Drawable, html, type Markup } from '../../../core/html'

export interface Column<Row> {
  head: string
  cell(row: Row): Drawable
  /**
   * Space-separated: `n` for a number, `mono` for a date or reference, `code` for an account's code, `state` for a pill
   * or a single word, `acts` for the row's buttons, `folds` if these may stand below each other, `dim` for muted text.
   */
  class?: string
  /** The column's value in the row of totals. */
  total?: Drawable
  /** Whether the column is left out first when there is not enough room. "later" goes after all other spare columns. */
  isSpare?: boolean | 'later'
}

type Look = Omit<Column<never>, 'cell'>

export const headings = (columns: readonly Look[]): Markup =>
  html`<tr>${columns.map(({ head, class: kind }) => (head ? html`<th class="${kind}">${head}</th>` : html`<td class="${kind}"></td>`))}</tr>`

export const cells = <Row>(columns: readonly Column<Row>[], row: Row): Markup =>
  html`${columns.map((column) => html`<td class="${column.class}">${column.cell(row)}</td>`)}`

/** The row of totals, if any column has one. The word "Total" stands before the first. */
export function totals(columns: readonly Look[]): Markup | false {
  const first = columns.findIndex(({ total }) => total !== undefined)
  if (first < 1) return false
  const rest = columns.slice(first).map(({ class: kind, total }) => html`<td class="${kind}">${total}</td>`)
  return html`<tr><td colspan="${first}">Total</td>${rest}</tr>`
}

/** The width in pixels that a column of text keeps as long as another column can go, and what it needs at least. */
const WORDS_MIN = 160
const WORDS_LEAST = 110

/**
 * Works out the widths of a table's columns from their natural widths. Numbers, dates and buttons always keep theirs,
 * and columns of text share the rest. When there is not enough room, some columns are left out of the result. If the
 * last ones still do not fit, the table becomes wider than `room`.
 */
export function widthsOf<Shown extends Look>(natural: Map<Shown, number>, room: number): Map<Shown, number> {
  let wordsMin = WORDS_MIN
  const isWords = ({ class: kind = '' }: Look) => !/\b(n|mono|code|state|acts)\b/.test(kind)
  const wanted = (column: Shown) => natural.get(column) ?? 0
  const least = (column: Shown) => (isWords(column) ? Math.min(wanted(column), wordsMin) : wanted(column))
  const sum = (columns: Shown[], of: (column: Shown) => number) => columns.reduce((total, each) => total + of(each), 0)

  const shown = [...natural.keys()]
  while (sum(shown, least) > room) {
    const leaving = leastNeeded(shown)
    if (leaving < 0) {
      wordsMin = WORDS_LEAST
      break
    }
    shown.splice(leaving, 1)
  }
  const words = shown.filter(isWords)
  const [most, fewest] = [sum(words, wanted), sum(words, least)]
  const left = Math.max(room - sum(shown, wanted) + most, fewest)
  const widthOf = (column: Shown): number => {
    if (!isWords(column)) return wanted(column)
    if (left >= most) return (wanted(column) * left) / most
    return least(column) + ((wanted(column) - least(column)) * (left - fewest)) / (most - fewest)
  }
  return new Map(shown.map((column) => [column, Math.floor(widthOf(column))]))
}

/**
 * The column to leave out next: a spare one, otherwise a date, a reference or muted text. The first column identifies
 * the row, so it always stays.
 */
function leastNeeded(shown: Look[]): number {
  const ranks: ((column: Look) => boolean)[] = [
    ({ isSpare }) => isSpare === true,
    ({ isSpare }) => isSpare === 'later',
    ({ class: kind = '' }) => /\b(mono|dim)\b/.test(kind),
  ]
  const going = ranks.map((isNext) => shown.findLastIndex((column, at) => at > 0 && isNext(column)))
  return going.find((at) => at > 0) ?? -1
}
