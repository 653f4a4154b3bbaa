/** The sales tax return on the cash basis: tax counts when the customer pays. */
import { sumOf } from '../../core/ledger/money'
import type { CashTaxReturn } from '../../core/sales/tax/sales-tax-cash'
import { html, list, type Markup, money, note, panel, sumLine } from '../frame'
import { atZeroNote } from './tax-at-zero'
import { withoutInvoiceNote } from './tax-without-invoice'

export const cashReturn = (report: CashTaxReturn): Markup => {
  const { rows, refundRows, totals, reconcile, creditedBack } = report
  return html`${note(
    html`<b>Counted when the money arrived.</b> An invoice issued in one period and paid in another belongs to the period it
    was paid in, and an invoice settled by a credit note or written off is never counted at all, because no tax was
    collected on it.`,
  )}
  ${note(
    html`<b>Every cent is accounted for.</b> ${money(reconcile.recognisedToDate)} recognised to date plus
      ${money(reconcile.stillInsideUnpaid - creditedBack)} still sitting inside unpaid invoices is exactly the
      ${money(reconcile.chargedToDate)} the invoices have charged${creditedBack !== 0 && html`, less the ${money(creditedBack)} credited back on them`}.`,
    'ok',
  )}
  ${withoutInvoiceNote(report)}
  <table class="statement" aria-label="The return">
    <tbody>
      ${sumLine(refundRows.length ? 'Collected in the period, less refunds' : 'Collected in the period', money(totals.collected))}
      ${sumLine('Sales recognised', money(totals.gross))}
      ${sumLine('of which exempt', money(totals.exempt), 'dim')} ${sumLine('Taxable sales', money(totals.taxable))}
      ${sumLine('Tax to report', money(totals.tax), 'total')}
    </tbody>
  </table>
  ${atZeroNote(taxableAtZero(rows) - taxableAtZero(refundRows))}
  ${rows.length ? panel('', invoicesOf(rows)) : html`<p class="dim">No money came in against a taxable invoice in this period.</p>`}
  ${refundRows.length > 0 && panel('Refunded in this period', refundsOf(refundRows))}`
}

const taxableAtZero = (documents: Pick<CashTaxReturn['rows'][number], 'rateBp' | 'taxable'>[]): number =>
  sumOf(documents, ({ rateBp, taxable }) => (rateBp === 0 ? taxable : 0))

const refundsOf = (rows: CashTaxReturn['refundRows']): Markup =>
  list({
    label: 'The credit notes that were refunded',
    rows,
    columns: [
      { head: 'Credit note', class: 'mono', cell: (refund) => refund.number },
      { head: 'Refunded', class: 'mono', cell: (refund) => refund.date },
      { head: 'Customer', cell: (refund) => refund.customer },
      { head: 'Amount', class: 'n', cell: ({ refunded }) => money(refunded) },
      { head: 'Taxable', class: 'n', cell: ({ taxable }) => money(taxable) },
      { head: 'Tax', class: 'n', cell: ({ tax }) => money(tax) },
    ],
  })

const stateOf = ({ collected, settled, settledWithCredit }: CashTaxReturn['rows'][number]): string => {
  if (collected < 0) return 'taken back'
  if (settledWithCredit) return 'settled with credit'
  return settled ? 'settled' : 'part paid'
}

const invoicesOf = (rows: CashTaxReturn['rows']): Markup =>
  list({
    label: 'The invoices that were paid',
    rows,
    columns: [
      { head: 'Invoice', class: 'mono', cell: (invoice) => invoice.number },
      { head: 'Issued', class: 'mono', cell: (invoice) => invoice.date },
      { head: 'Customer', cell: (invoice) => invoice.customer },
      { head: 'Collected', class: 'n', cell: ({ collected }) => money(collected) },
      { head: 'Taxable', class: 'n', cell: ({ taxable }) => money(taxable) },
      { head: 'Tax', class: 'n', cell: ({ tax }) => money(tax) },
      { head: '', class: 'state dim', cell: stateOf },
    ],
  })
