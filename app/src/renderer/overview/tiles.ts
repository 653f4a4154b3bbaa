/** The tiles for what customers owe, what vendors are owed, and the current month. */
import type { Answer } from '../../api'
import { counted, html, isOffered, leadsTo, linky, type Markup, money, press, type ScreenKey } from '../frame'
import { monthOf } from './cash'

type Ageing = Pick<Answer<'reports:aging'>, 'buckets' | 'total'> & { rows: unknown[] }

interface Owed {
  screen: ScreenKey
  title: string
  /** The name of one document, such as "invoice". */
  unit: string
  late: string
}

export function owedTile({ screen, title, unit, late }: Owed, { rows, buckets, total }: Ageing): Markup {
  const lateCents = total - buckets.current
  return html`<button class="tile" ${isOffered(screen) ? press(leadsTo(screen)) : 'disabled'}>
    <span class="title">${title}</span>
    <b class="figure">${money(total)}</b>
    <span class="under">${counted(rows.length, unit)}${lateCents > 0 && html`, <b class="late">${money(lateCents)} ${late}</b>`}</span>
    ${ageingBar(buckets)}
  </button>`
}

/** A bar with a segment for each age. Its length is the share of the total. */
function ageingBar(buckets: Ageing['buckets']): Markup {
  const segments = Object.entries(buckets)
    .filter(([, amountCents]) => amountCents > 0)
    .map(([span, amountCents]) => {
      const words = `${span === 'current' ? 'Not yet due' : `${span} days late`}: ${money(amountCents)}`
      return html`<i data-span="${span}" style="flex-grow:${amountCents}" title="${words}"></i>`
    })
  return html`<span class="age">${segments}</span>`
}

export function monthTile({ totalRevenue, totalExpenses, netIncome }: Answer<'reports:income'>): Markup {
  const longest = Math.max(totalRevenue, totalExpenses, 1)
  const bar = (caption: string, amountCents: number) => html`<div class="inout">
    <span>${caption}</span>
    <span class="track"><i style="width:${Math.max(0, (amountCents / longest) * 100)}%"></i></span>
    <b>${money(amountCents)}</b>
  </div>`
  return html`<section class="tile month">
    <h3>${monthOf()} so far ${linky('Reports', leadsTo('reports'))}</h3>
    <b class="figure">${money(netIncome)} <small>${netIncome < 0 ? 'loss' : 'profit'}</small></b>
    ${bar('In', totalRevenue)} ${bar('Out', totalExpenses)}
  </section>`
}
