/** How far an invoice or a bill is settled, beneath its lines. */
import type { Settlement } from '../../core/trade/settling'
import { html, type Markup, money } from '../frame'

interface Settled {
  status: string
  derivedStatus: string
  totals: Settlement
}

/** What is left to pay. A void document asks for nothing, whatever it came to. */
export const owedOn = ({ status, totals }: Pick<Settled, 'status' | 'totals'>): number =>
  status === 'void' ? 0 : totals.balance

export function settledStrip(document: Settled): Markup {
  const { totals, derivedStatus } = document
  const owed = owedOn(document)
  return html`<div class="balance-strip ${owed === 0 ? 'ok' : 'open'}">
    <span>Paid <b>${money(totals.paid)}</b></span>
    ${totals.credited > 0 && html`<span>Credited <b>${money(totals.credited)}</b></span>`}
    <span>Outstanding <b>${money(owed)}</b></span>
    <span class="hint">Status <b>${derivedStatus}</b></span>
  </div>`
}
