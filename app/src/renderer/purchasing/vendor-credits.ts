/** The credit notes had from vendors, which stand on the screen of credit notes. */
import { actions, api, empty, html, inParts, list, money, moneyIfAny, pill } from '../frame'
import { CREDIT_PILL } from '../trade/labels'
import { vendorCreditForm } from './vendor-credit-form'
import { showVendorCredit } from './vendor-credit-view'

const parts = inParts((part) => api('vcredits:list', part))

actions.vendorCreditForm = vendorCreditForm

actions.vendorCredits = async () =>
  list({
    label: 'Credit notes from vendors',
    rows: await parts.first(),
    more: parts.more,
    columns: [
      { head: 'Reference', class: 'mono', cell: ({ id, reference }) => reference || `#${id}` },
      { head: 'Vendor', cell: (credit) => credit.vendor_name },
      { head: 'Date', class: 'mono', cell: (credit) => credit.credit_date, isSpare: true },
      { head: 'Why', class: 'dim', cell: (credit) => credit.reason },
      { head: 'Amount', class: 'n', cell: ({ totals }) => money(totals.total) },
      {
        head: 'Left',
        class: 'n',
        cell: ({ totals }) => moneyIfAny(totals.remaining) || html`<span class="dim">—</span>`,
      },
      { head: 'Status', class: 'state', cell: ({ status }) => pill(status, CREDIT_PILL[status]) },
    ],
    open: ({ id }) => showVendorCredit(id),
    empty: empty(
      'None yet.',
      'When a supplier credits you for a return or an overcharge, putting it here reduces what you owe them and stops you paying the full bill by mistake.',
    ),
  })
