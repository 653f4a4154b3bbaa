/**
 * The table for every list that can grow long. Only the rows in sight are in the page, so that it scrolls as smoothly
 * with 200,000 rows as with ten. Cells are drawn anew whenever they come into sight: what they show belongs to the row.
 */
import { $$, draw, need } from './dom'
import { type Drawable, html, type Markup } from './html'
import { empty } from './pieces'

export interface Column<Row> {
  head: string
  cell(row: Row): Drawable
  /** `n` a figure, `mono` a date or reference, `code` an account code, `dim` muted, `acts` the row's own buttons, `roomy` left out of a small window. */
  class?: string
  /** Only where the class doesn't say enough, as in '12%' or '90px'. */
  width?: string
}

export interface List<Row> {
  /** What the table holds, for those who hear the page. */
  label: string
  columns: Column<Row>[]
  rows: readonly Row[]
  /** Runs at a click on a row, or Enter. */
  open?(row: Row): unknown
  /** What the buttons and boxes marked `data-do` in the cells do, by their word. */
  acts?: Record<string, (row: Row, pressed: HTMLElement) => unknown>
  /** Rows of totals. */
  foot?: Markup
  /** Shown when there are no rows. */
  empty?: Markup
}

const ROW_HEIGHT = 32
const ROWS_BEYOND_SIGHT = 12

export function drawList<Row>(place: HTMLElement, list: List<Row>): void {
  const { columns, rows, open } = list
  if (!rows.length) {
    draw(place, list.empty ?? empty('Nothing here yet'))
    return
  }

  draw(
    place,
    html`<table class="list" aria-label="${list.label}" aria-rowcount="${rows.length + 1}" ${open && html`role="grid" tabindex="0"`}>
      <thead><tr>${columns.map(({ head, class: kind, width }) => html`<th class="${kind}" ${width && html`style="width:${width}"`}>${head}</th>`)}</tr></thead>
      <tbody style="--unseen:${rows.length}"></tbody>
      ${list.foot && html`<tfoot>${list.foot}</tfoot>`}
    </table>`,
  )
  const table = need('table', place)
  const body = need('tbody', table)
  const scroller = scrollerOf(place)
  let first = -1
  let last = -1
  let at = -1

  const drawRow = (row: Row, index: number) =>
    html`<tr data-row="${index}" id="${`row${index}`}" aria-rowindex="${index + 2}" class="${open && 'clickable'} ${index === at && 'at'}">
      ${columns.map((column) => html`<td class="${column.class}">${column.cell(row)}</td>`)}
    </tr>`
  const gap = (count: number) =>
    count > 0 && html`<tr class="gap" aria-hidden="true"><td style="height:${count * ROW_HEIGHT}px"></td></tr>`

  function drawRows(again = false): void {
    const above = scroller.getBoundingClientRect().top - body.getBoundingClientRect().top
    const from = clamp(Math.floor(above / ROW_HEIGHT) - ROWS_BEYOND_SIGHT, rows.length)
    const to = clamp(Math.ceil((above + scroller.clientHeight) / ROW_HEIGHT) + ROWS_BEYOND_SIGHT, rows.length)
    if (!again && from === first && to === last) return
    ;[first, last] = [from, to]
    draw(
      body,
      html`${gap(from)}${rows.slice(from, to).map((row, index) => drawRow(row, from + index))}${gap(rows.length - to)}`,
    )
    widenFigures(table)
  }

  const drawScrolled = () => {
    if (table.isConnected) drawRows()
    else stop.abort()
  }
  const stop = new AbortController()
  scroller.addEventListener('scroll', drawScrolled, { signal: stop.signal, passive: true })
  window.addEventListener('resize', drawScrolled, { signal: stop.signal })

  const rowOf = (target: EventTarget | null) =>
    Number((target as Element).closest<HTMLElement>('[data-row]')?.dataset.row ?? -1)

  body.addEventListener('click', async ({ target }) => {
    const index = rowOf(target)
    const row = rows[index]
    if (!row) return
    const control = (target as Element).closest<HTMLElement>('button, a, input, select, label')
    if (!control) {
      at = index
      open?.(row)
      return
    }
    const act = list.acts?.[control.dataset.do ?? '']
    if (!act || control.ariaBusy) return
    control.ariaBusy = 'true'
    try {
      await act(row, control)
    } finally {
      control.ariaBusy = null
    }
  })

  if (open) {
    table.addEventListener('keydown', (event) => {
      if (event.target !== table) return
      const row = rows[at]
      if (event.key === 'Enter' && row) open(row)
      const page = Math.floor(scroller.clientHeight / ROW_HEIGHT) - 2
      const next = {
        ArrowDown: at + 1,
        ArrowUp: at - 1,
        PageDown: at + page,
        PageUp: at - page,
        Home: 0,
        End: rows.length,
      }[event.key]
      if (next === undefined) return
      event.preventDefault()
      at = clamp(next, rows.length - 1)
      bringIntoSight(scroller, body, at)
      drawRows(true)
      table.setAttribute('aria-activedescendant', `row${at}`)
    })
  }
  drawRows()
}

const clamp = (index: number, highest: number) => Math.max(0, Math.min(index, highest))

function scrollerOf(element: HTMLElement): HTMLElement {
  for (let outer: HTMLElement | null = element; outer; outer = outer.parentElement) {
    if (/auto|scroll/.test(getComputedStyle(outer).overflowY)) return outer
  }
  return document.documentElement
}

function bringIntoSight(scroller: HTMLElement, body: HTMLElement, index: number): void {
  const top = body.getBoundingClientRect().top - scroller.getBoundingClientRect().top + index * ROW_HEIGHT
  // The heading row covers the uppermost row of the view.
  if (top < ROW_HEIGHT) scroller.scrollTop += top - ROW_HEIGHT
  const below = top + 2 * ROW_HEIGHT - scroller.clientHeight
  if (below > 0) scroller.scrollTop += below
}

/** Columns keep their widths while rows come and go, except that a figure is never cut. */
function widenFigures(table: HTMLElement): void {
  const headings = $$('th', table)
  for (const cell of $$<HTMLTableCellElement>('td.n', table)) {
    const heading = headings[cell.cellIndex]
    if (heading && cell.scrollWidth > cell.clientWidth) heading.style.width = `${cell.scrollWidth + 1}px`
  }
}
