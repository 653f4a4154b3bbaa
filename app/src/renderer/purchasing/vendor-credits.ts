/** The list of credit notes from vendors, for the screen of credit notes. */
import type { Answer } from '../../api'
import { actions, api, type Dialog, type Drawable, empty, inParts, list, opens } from '../frame'
import { CREDIT_COLUMNS } from '../trade/credit-view'
import { vendorCreditForm } from './vendor-credit-form'
import { showVendorCredit } from './vendor-credit-view'

declare module '../screens' {
  interface Actions {
    vendorCreditForm: Dialog
    /** Draws the list of credit notes from vendors. */
    vendorCredits(): Promise<Drawable>
  }
}

const parts = inParts((part) => api('vcredits:list', part))

actions.vendorCreditForm = vendorCreditForm

actions.vendorCredits = async () =>
  list<Answer<'vcredits:list'>[number]>({
    label: 'Credit notes from vendors',
    rows: await parts.first(),
    more: parts.more,
    columns: [
      { head: 'Reference', class: 'mono', cell: ({ id, reference }) => reference || `#${id}` },
      { head: 'Vendor', cell: (credit) => credit.vendor_name },
      { head: 'Date', class: 'mono', cell: (credit) => credit.credit_date },
      { head: 'Why', class: 'dim', cell: (credit) => credit.reason },
      ...CREDIT_COLUMNS,
    ],
    open: ({ id }) => opens(showVendorCredit, id),
    empty: empty(
      'None yet.',
      'When a supplier credits you for a return or an overcharge, putting it here reduces what you owe them and stops you paying the full bill by mistake.',
    ),
  })
