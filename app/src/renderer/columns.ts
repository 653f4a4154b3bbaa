/** The columns that lists and short tables are made of, and how wide each of them is. */
import { type Drawable, html, type Markup } from '../core/html'

export interface Column<Row> {
  head: string
  cell(row: Row): Drawable
  /** `n` a figure, `mono` a date or reference, `code` an account code, `state` a pill or a word on it, `acts` the row's own
   * buttons, `dim` muted. */
  class?: string
  /** Stands in the row of totals. */
  total?: Drawable
  /** The least needed: it goes first where there is no room for all. "later" goes once all of those have gone. */
  isSpare?: boolean | 'later'
}

type Look = Omit<Column<never>, 'cell'>

export const headings = (columns: readonly Look[]): Markup =>
  html`<tr>${columns.map(({ head, class: kind }) => (head ? html`<th class="${kind}">${head}</th>` : html`<td class="${kind}"></td>`))}</tr>`

export const cells = <Row>(columns: readonly Column<Row>[], row: Row): Markup =>
  html`${columns.map((column) => html`<td class="${column.class}">${column.cell(row)}</td>`)}`

/** The row of totals, when a column has one. Its word stands before the first. */
export function totals(columns: readonly Look[]): Markup | false {
  const first = columns.findIndex(({ total }) => total !== undefined)
  if (first < 1) return false
  const rest = columns.slice(first).map(({ class: kind, total }) => html`<td class="${kind}">${total}</td>`)
  return html`<tr><td colspan="${first}">Total</td>${rest}</tr>`
}

/** What a column of words needs to be of use. */
const LEAST_OF_WORDS = 160

/**
 * Shares the room of a table out among its columns, given how wide each would be by itself. A figure, a date or a button
 * is never cut; columns of words share what is left. Where there is no room for all, some have no width. A table whose
 * last columns still need more than the room is as wide as they are.
 */
export function widthsOf<Shown extends Look>(natural: Map<Shown, number>, room: number): Map<Shown, number> {
  const isWords = ({ class: kind = '' }: Look) => !/\b(n|mono|code|state|acts)\b/.test(kind)
  const wanted = (column: Shown) => natural.get(column) ?? 0
  const least = (column: Shown) => (isWords(column) ? Math.min(wanted(column), LEAST_OF_WORDS) : wanted(column))
  const sum = (columns: Shown[], of: (column: Shown) => number) => columns.reduce((total, each) => total + of(each), 0)

  const shown = [...natural.keys()]
  while (sum(shown, least) > room) {
    const leaving = leastNeeded(shown)
    if (leaving < 0) break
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

/** Which column goes next: a spare one, else a date, a reference or what is muted. The first of all names the row, and stays. */
function leastNeeded(shown: Look[]): number {
  const ranks: ((column: Look) => boolean)[] = [
    ({ isSpare }) => isSpare === true,
    ({ isSpare }) => isSpare === 'later',
    ({ class: kind = '' }) => /\b(mono|dim)\b/.test(kind),
  ]
  const going = ranks.map((isNext) => shown.findLastIndex((column, at) => at > 0 && isNext(column)))
  return going.find((at) => at > 0) ?? -1
}
