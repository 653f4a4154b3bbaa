/** The columns of a list in the page, fitted into the width that is there. */

import { $$, need } from '../dom'
import { type Column, widthsOf } from './columns'

export class FittedColumns<Row> {
  /** The columns that there is room for. */
  shown: readonly Column<Row>[]
  readonly #place: HTMLElement
  readonly #all: readonly Column<Row>[]
  readonly #drawTable: () => void
  /** The natural width of each column. */
  #natural = new Map<Column<Row>, number>()
  /** The available width. It is stored, since reading it after a change makes the browser lay out the page again. */
  #room = 0
  /** The width for which the columns were last fitted. */
  #width = 0

  /** `place` holds the table, which `drawTable` draws with the columns that are shown. */
  constructor(place: HTMLElement, all: readonly Column<Row>[], drawTable: () => void) {
    this.#place = place
    this.#all = all
    this.#drawTable = drawTable
    this.shown = all
  }

  /** Fits the columns when the width has changed, and leaves out those for which there is no room. */
  fit(): void {
    if (this.#place.clientWidth === this.#width) return
    this.#place.classList.remove('stretched')
    this.#room = this.#place.clientWidth
    this.#width = this.#room
    if (!this.#room) return
    if (this.shown !== this.#all) this.#show(this.#all)
    this.#measure()
    this.#share()
  }

  /**
   * Widens a column when a number, a date or a state in it would be cut off. Otherwise the widths stay the same while
   * rows change.
   */
  widen(): void {
    // After a new table is drawn, its columns are measured anyway.
    if (!this.#natural.size) return
    const paddings = this.#heads.map(paddingOf)
    // The width of its text, since `scrollWidth` leaves out the padding that a cut-off text runs into.
    const text = document.createRange()
    let isWider = false
    // All widths are read before any is set, since reading after a change lays out the table again.
    for (const cell of $$<HTMLTableCellElement>('tbody td:is(.n, .mono, .code, .state)', this.#table)) {
      const column = this.shown[cell.cellIndex]
      if (!column) continue
      text.selectNodeContents(cell)
      const wanted = Math.ceil(text.getBoundingClientRect().width + (paddings[cell.cellIndex] ?? 0))
      if (wanted <= Math.max(cell.clientWidth, this.#natural.get(column) ?? 0)) continue
      this.#natural.set(column, wanted)
      isWider = true
    }
    if (isWider) this.#share()
  }

  #show(columns: readonly Column<Row>[]): void {
    this.shown = columns
    this.#natural.clear()
    this.#drawTable()
  }

  /** Measures the natural width of each column. */
  #measure(): void {
    this.#table.classList.add('natural')
    this.#setWidths([])
    const widths = this.#heads.map((head) => Math.ceil(head.getBoundingClientRect().width))
    this.#table.classList.remove('natural')
    this.#natural = new Map(this.shown.map((column, at) => [column, widths[at] ?? 0]))
  }

  #share(): void {
    let shared = widthsOf(this.#natural, this.#room)
    while (shared.size < this.shown.length) {
      this.#show([...shared.keys()])
      // The last column has more padding than the others, so another one may not fit now.
      this.#measure()
      shared = widthsOf(this.#natural, this.#room)
    }
    const widths = [...shared.values()]
    this.#setWidths(widths)
    this.#place.classList.toggle('stretched', widths.reduce((sum, width) => sum + width, 0) > this.#room)
  }

  get #table(): HTMLElement {
    return need('table', this.#place)
  }

  get #heads(): HTMLElement[] {
    return $$('thead :is(th, td)', this.#table)
  }

  #setWidths(widths: number[]): void {
    for (const [at, head] of this.#heads.entries()) head.style.width = at in widths ? `${widths[at]}px` : ''
  }
}

function paddingOf(cell: HTMLElement): number {
  const { paddingLeft, paddingRight } = getComputedStyle(cell)
  return Number.parseFloat(paddingLeft) + Number.parseFloat(paddingRight)
}
