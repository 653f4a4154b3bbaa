/** Asks for the sales tax inside the unpaid invoices of an imported company: one rate, and the invoices without any. */
import type { Answer } from '../../api'
import { taxInside } from '../../core/ledger/money'
import { html, list, live, type Markup, money, panel, percentField, ticks } from '../frame'

type Invoice = Answer<'qb:read'>['invoices'][number]

export function invoiceTax(invoices: Invoice[]) {
  const rate = percentField('Sales tax %', 0)
  const taxed = ticks(invoices)
  const taxOf = (invoice: Invoice) =>
    taxed.ticked.includes(invoice) ? taxInside(invoice.amount, rate.valueIfAny ?? 0).tax : 0
  return {
    /** As the operations take it. */
    get asked() {
      const ticked = new Set(taxed.ticked)
      const untaxedLines = invoices.filter((invoice) => !ticked.has(invoice)).map(({ line }) => line)
      return { taxRateBp: rate.value, untaxedLines }
    },
    panel: (): Markup | false =>
      invoices.length > 0 &&
      panel(
        'The sales tax inside your unpaid invoices',
        html`<p class="panel-lead">QuickBooks only tells what is owed, tax included. With the rate that you charged, the
            tax is on your returns when it is due. Leave 0 if you charge none, and untick invoices without tax.</p>
          <div class="panel-body"><div class="row2">${rate}</div></div>
          ${list({
            label: 'The sales tax inside your unpaid invoices',
            scrolls: true,
            rows: invoices,
            columns: [
              {
                head: 'Taxed',
                class: 'state',
                cell: (invoice) => taxed.box(invoice, `Taxed: ${invoice.customer}, ${money(invoice.amount)}`),
              },
              { head: 'Customer', cell: ({ customer }) => customer },
              { head: 'Invoice', class: 'mono', cell: ({ number }) => number },
              { head: 'Date', class: 'mono', cell: ({ date }) => date },
              { head: 'Still owed', class: 'n', cell: ({ amount }) => money(amount) },
              { head: 'Tax in it', class: 'n', cell: (invoice) => live(() => money(taxOf(invoice))) },
            ],
          })}`,
      ),
  }
}
