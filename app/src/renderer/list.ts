/**
 * The table for every list that can grow long. Only the rows in sight are in the page, so that it scrolls as smoothly
 * with 200,000 rows as with ten. Cells are drawn anew whenever they come into sight: what they show belongs to the row.
 */

import { type Drawable, html, type Markup } from '../core/html'
import { $$, draw, need, whileBusy } from './dom'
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
  /** Gives the rows that follow the first so many, for a list that comes in parts; none after the last. */
  more?(count: number): Promise<Row[]>
  /** Asks for one part after the other at once, not only as the person gets there: the end is soon in reach. */
  isWhole?: boolean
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
/** Enough that most turns of the wheel draw nothing. */
const ROWS_BEYOND_SIGHT = 24

/** A list as it stands in the page: which rows are drawn, and the one that the keyboard is at. */
interface View {
  table: HTMLElement
  body: HTMLElement
  scroller: HTMLElement
  first: number
  last: number
  at: number
  /** While the rows that follow are on their way, and once there are none. */
  isAsking: boolean
}

export function drawList<Row>(place: HTMLElement, drawn: List<Row>): void {
  // A copy, whose rows grow by the parts that follow.
  const list = { ...drawn }
  if (!list.rows.length) {
    draw(place, list.empty ?? empty('Nothing here yet'))
    return
  }
  draw(place, skeleton(list, `${place.id || 'list'}Rows`))
  const table = need('table', place)
  const view: View = {
    table,
    body: need('tbody', table),
    scroller: scrollerOf(place),
    first: 0,
    last: -1,
    at: -1,
    isAsking: !list.more,
  }
  drawRows(list, view)
  wireScrolling(list, view)
  view.body.addEventListener('click', ({ target }) => press(list, view, target as Element))
  view.body.addEventListener('mouseover', ({ target }) => tellWhole(target as HTMLElement))
  if (!list.open) return
  table.addEventListener('keydown', (event) => pressKey(list, view, event))
  table.addEventListener('focus', () => goOn(list, view))
}

function skeleton<Row>({ label, columns, rows, open, foot }: List<Row>, id: string): Markup {
  const heading = ({ head, class: kind, width }: Column<Row>) => {
    const look = html`class="${kind}" ${width && html`style="width:${width}"`}`
    return head ? html`<th ${look}>${head}</th>` : html`<td ${look}></td>`
  }
  return html`<table id="${id}" class="list" aria-label="${label}" aria-rowcount="${rows.length + 1}" ${open && html`role="grid" tabindex="0"`}>
    <thead><tr>${columns.map(heading)}</tr></thead>
    <tbody></tbody>
    ${foot && html`<tfoot>${foot}</tfoot>`}
  </table>`
}

/** Draws the rows in sight and some beyond, unless they are drawn already. */
function drawRows<Row>(list: List<Row>, view: View, again = false): void {
  const { columns, rows, open } = list
  const { uppermost, lowest } = inSight(view, rows.length)
  if (!again && view.first <= uppermost && lowest <= view.last) return
  view.first = clamp(uppermost - ROWS_BEYOND_SIGHT, rows.length)
  view.last = clamp(lowest + ROWS_BEYOND_SIGHT, rows.length)

  const drawRow = (row: Row, place: number) => {
    const index = view.first + place
    return html`<tr data-row="${index}" id="${rowId(view, index)}" aria-rowindex="${index + 2}" class="${open && 'clickable'} ${index === view.at && 'at'}">
      ${columns.map((column) => html`<td class="${column.class}">${column.cell(row)}</td>`)}
    </tr>`
  }
  const gap = (count: number) =>
    count > 0 && html`<tr class="gap" aria-hidden="true"><td style="height:${count * ROW_HEIGHT}px"></td></tr>`
  draw(
    view.body,
    html`${gap(view.first)}${rows.slice(view.first, view.last).map(drawRow)}${gap(rows.length - view.last)}`,
  )
  widenFigures(view.table)
  if (!view.isAsking && (list.isWhole || view.last === rows.length)) grow(list, view)
}

/** A list that comes in parts takes in the next one before the person reaches its end. */
async function grow<Row>(list: List<Row>, view: View): Promise<void> {
  view.isAsking = true
  const following = await list.more?.(list.rows.length)
  if (!following?.length || !view.table.isConnected) return
  list.rows = [...list.rows, ...following]
  view.isAsking = false
  view.table.ariaRowCount = String(list.rows.length + 1)
  drawRows(list, view, true)
}

function inSight({ scroller, body }: View, count: number) {
  const above = scroller.getBoundingClientRect().top - body.getBoundingClientRect().top
  return {
    uppermost: clamp(Math.floor(above / ROW_HEIGHT), count),
    lowest: clamp(Math.ceil((above + scroller.clientHeight) / ROW_HEIGHT), count),
  }
}

const rowId = ({ table }: View, index: number) => `${table.id}${index}`

const clamp = (index: number, highest: number) => Math.max(0, Math.min(index, highest))

function scrollerOf(element: HTMLElement): HTMLElement {
  for (let outer: HTMLElement | null = element; outer; outer = outer.parentElement) {
    if (/auto|scroll/.test(getComputedStyle(outer).overflowY)) return outer
  }
  return document.documentElement
}

/** The scroller outlives the list: it is let go of once the list has left the page. */
function wireScrolling<Row>(list: List<Row>, view: View): void {
  const left = new AbortController()
  const drawScrolled = () => (view.table.isConnected ? drawRows(list, view) : left.abort())
  view.scroller.addEventListener('scroll', drawScrolled, { signal: left.signal, passive: true })
  window.addEventListener('resize', drawScrolled, { signal: left.signal })
}

async function press<Row>(list: List<Row>, view: View, pressed: Element): Promise<void> {
  const { rows, open, acts } = list
  const index = Number(pressed.closest<HTMLElement>('[data-row]')?.dataset.row)
  const row = rows[index]
  if (!row) return
  const control = pressed.closest<HTMLElement>('button, a, input, select, label')
  if (control) {
    await whileBusy(control, () => acts?.[control.dataset.do ?? '']?.(row, control))
  } else {
    // The keyboard goes on from here, once what opens has closed.
    mark(list, view, index)
    open?.(row)
  }
}

/** The arrows and their kin move from row to row; Enter opens. */
function pressKey<Row>(list: List<Row>, view: View, event: KeyboardEvent): void {
  if (event.target !== view.table) return
  const { rows, open } = list
  const row = rows[view.at]
  if (event.key === 'Enter' && row) open?.(row)

  const at = view.at < 0 ? inSight(view, rows.length).uppermost - 1 : view.at
  const page = Math.floor(view.scroller.clientHeight / ROW_HEIGHT) - 2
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
  const index = clamp(next, rows.length - 1)
  bringIntoSight(view, index)
  mark(list, view, index)
}

/** The row that was marked last, for a list that is drawn again after a change. */
let marked = { list: '', at: -1 }

function mark<Row>(list: List<Row>, view: View, index: number): void {
  view.at = index
  marked = { list: view.table.id, at: index }
  drawRows(list, view, true)
  view.table.setAttribute('aria-activedescendant', rowId(view, index))
}

/** A keyboard that comes back to a list drawn anew finds the row that it left. */
function goOn<Row>(list: List<Row>, view: View): void {
  if (view.at >= 0 || marked.list !== view.table.id || !view.table.matches(':focus-visible')) return
  const { uppermost, lowest } = inSight(view, list.rows.length)
  if (uppermost <= marked.at && marked.at < lowest) mark(list, view, marked.at)
}

function bringIntoSight({ scroller, body }: View, at: number): void {
  const top = body.getBoundingClientRect().top - scroller.getBoundingClientRect().top + at * ROW_HEIGHT
  // The heading row covers the uppermost row of the view.
  if (top < ROW_HEIGHT) scroller.scrollTop += top - ROW_HEIGHT
  const below = top + 2 * ROW_HEIGHT - scroller.clientHeight
  if (below > 0) scroller.scrollTop += below
}

/** What is cut off for want of room is told whole to whoever points at it. */
function tellWhole(cell: HTMLElement): void {
  if (cell.scrollWidth > cell.clientWidth) cell.title = cell.textContent.trim()
}

/** Columns keep their widths while rows come and go, except that a figure is never cut. */
function widenFigures(table: HTMLElement): void {
  const headings = $$('thead :is(th, td)', table)
  const widths = new Map<number, number>()
  // Read all first: the browser lays the table out anew for whoever reads after a width has been set.
  for (const cell of $$<HTMLTableCellElement>('td.n', table)) {
    if (cell.scrollWidth <= cell.clientWidth) continue
    const column = columnOf(cell)
    widths.set(column, Math.max(widths.get(column) ?? 0, cell.scrollWidth + 1))
  }
  for (const [column, width] of widths) {
    const heading = headings[column]
    if (heading) heading.style.width = `${width}px`
  }
}

/** A total may stand after a cell that spans several columns. */
function columnOf(cell: HTMLTableCellElement): number {
  const before = [...(cell.parentElement as HTMLTableRowElement).cells].slice(0, cell.cellIndex)
  return before.reduce((columns, { colSpan }) => columns + colSpan, 0)
}
