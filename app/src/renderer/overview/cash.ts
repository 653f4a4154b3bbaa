/** The Overview's chart of the cash at the end of each of the last twelve months. */
import { addDays, type Drawable, html, type Markup, money, monthStart, today } from '../frame'

/** The last days of the previous eleven months, and today. */
export function monthEnds(now = today()): string[] {
  const ends: string[] = []
  for (let end = now; ends.length < 12; end = addDays(monthStart(end), -1)) ends.unshift(end)
  return ends
}

/** `values` is missing until they have been summed for the first time. */
export const cashTile = (ends: string[], values?: number[]): Markup => html`<section class="tile cash">
  <h3>Cash <span class="dim">bank and cash accounts</span></h3>
  <b class="figure">${values ? money(values.at(-1)) : '…'}</b>
  <span class="under">${values ? movement(values) : 'Loading…'}</span>
  ${values && cashChart(values, ends)}
</section>`

function movement(values: number[]): Drawable {
  const [before = 0, now = 0] = values.slice(-2)
  const moved = now - before
  if (moved === 0) return 'No change this month'
  return html`<b class="${moved > 0 ? 'good' : 'late'}">${moved > 0 ? '+' : '-'}${money(Math.abs(moved))}</b> since the end of last month`
}

const [WIDTH, HEIGHT, MARGIN] = [600, 150, 6]

/** The chart is stretched to the size of its tile. The lines keep their width, and the last point stays round. */
function cashChart(values: number[], ends: string[]): Markup {
  const lowest = Math.min(0, ...values)
  const highest = Math.max(1, ...values)
  const step = (WIDTH - 2 * MARGIN) / (values.length - 1)
  const x = (at: number) => (MARGIN + at * step).toFixed(1)
  const y = (cash: number) =>
    (HEIGHT - MARGIN - ((cash - lowest) / (highest - lowest)) * (HEIGHT - 2 * MARGIN)).toFixed(1)

  const [first = 0, last = 0] = [values[0], values.at(-1)]
  const end = values.length - 1
  const line = values.map((cash, at) => `${x(at)},${y(cash)}`).join(' ')
  const words = `Cash at each month end, ${monthOf(ends[0])} to ${monthOf(ends.at(-1))}: from ${money(first)} to ${money(last)}`
  return html`<div class="cash-line">
    <div class="picture" role="img" aria-label="${words}">
      <svg viewBox="0 0 ${WIDTH} ${HEIGHT}" preserveAspectRatio="none">
        <linearGradient id="cashFade" x2="0" y2="1"><stop stop-opacity="0.22"/><stop offset="1" stop-opacity="0"/></linearGradient>
        <polygon points="${x(0)},${y(lowest)} ${line} ${x(end)},${y(lowest)}"/>
        ${lowest < 0 && html`<line x2="${WIDTH}" y1="${y(0)}" y2="${y(0)}"/>`}
        <polyline points="${line}"/>
      </svg>
      <i style="left:${(Number(x(end)) / WIDTH) * 100}%;top:${(Number(y(last)) / HEIGHT) * 100}%"></i>
    </div>
    <div class="months">${ends.map((date, at) => html`<span title="${date}: ${money(values[at])}">${monthOf(date, 'short')}</span>`)}</div>
  </div>`
}

export const monthOf = (date = today(), month: 'long' | 'short' = 'long'): string =>
  new Date(date).toLocaleDateString('en', { month, timeZone: 'UTC' })
