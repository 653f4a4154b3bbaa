/** How far an invoice or a bill is settled, beneath its lines. */
import type { Settlement } from '../../core/trade/settling'
import { html, type Markup, money } from '../frame'

export const settledStrip = ({ totals, derivedStatus }: { totals: Settlement; derivedStatus: string }): Markup =>
  html`<div class="balance-strip ${totals.balance === 0 ? 'ok' : 'open'}">
    <span>Paid <b>${money(totals.paid)}</b></span>
    ${totals.credited > 0 && html`<span>Credited <b>${money(totals.credited)}</b></span>`}
    <span>Outstanding <b>${money(totals.balance)}</b></span>
    <span class="hint">Status <b>${derivedStatus}</b></span>
  </div>`
