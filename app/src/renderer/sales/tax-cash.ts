/** The sales tax return by what was paid. */
import type { CashTaxReturn } from '../../core/sales/sales-tax-cash'
import { draw, drawList, html, money, need, note, sumLine } from '../frame'

export function drawCash(place: HTMLElement, { rows, totals, reconcile }: CashTaxReturn): void {
  draw(
    place,
    html`${note(
      html`<b>Counted when the money arrived.</b> An invoice issued in one period and paid in another belongs to the period
        it was paid in, and an invoice settled by a credit note or written off is never counted at all, because no tax was
        collected on it.`,
    )}
    ${note(
      html`<b>Every cent is accounted for.</b> ${money(reconcile.recognisedToDate)} recognised to date plus
        ${money(reconcile.stillInsideUnpaid)} still sitting inside unpaid invoices is exactly the
        ${money(reconcile.chargedToDate)} the invoices have charged.`,
      'ok',
    )}
    <table class="statement" aria-label="The return">
      <tbody>
        ${sumLine('Collected in the period', money(totals.collected))} ${sumLine('Sales recognised', money(totals.gross))}
        ${sumLine('of which exempt', money(totals.exempt), 'dim')} ${sumLine('Taxable sales', money(totals.taxable))}
        ${sumLine('Tax to report', money(totals.tax), 'total')}
      </tbody>
    </table>
    ${
      rows.length
        ? html`<section class="panel"><div id="txPaid"></div></section>`
        : html`<p class="dim">No money came in against a taxable invoice in this period.</p>`
    }`,
  )
  if (!rows.length) return
  drawList(need('#txPaid', place), {
    label: 'The invoices that were paid',
    rows,
    columns: [
      { head: 'Invoice', class: 'mono', width: '92px', cell: (invoice) => invoice.number },
      { head: 'Issued', class: 'mono', cell: (invoice) => invoice.date },
      { head: 'Customer', cell: (invoice) => invoice.customer },
      { head: 'Collected', class: 'n', cell: ({ collected }) => money(collected) },
      { head: 'Taxable', class: 'n', cell: ({ taxable }) => money(taxable) },
      { head: 'Tax', class: 'n', width: '100px', cell: ({ tax }) => money(tax) },
      { head: '', class: 'dim', width: '88px', cell: ({ settled }) => (settled ? 'settled' : 'part paid') },
    ],
  })
}
