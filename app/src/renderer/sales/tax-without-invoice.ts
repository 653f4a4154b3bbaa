/** The note on income that no sales tax return counts, since it has no invoice. */
import type { CashTaxReturn } from '../../core/sales/tax/sales-tax-cash'
import { html, type Markup, money, note } from '../frame'

type Outside = Pick<CashTaxReturn, 'withoutInvoice' | 'taxWithoutInvoice' | 'payable'>

export const withoutInvoiceNote = ({ withoutInvoice, taxWithoutInvoice, payable }: Outside): Markup | false =>
  withoutInvoice > 0 &&
  note(
    html`<b>${money(withoutInvoice)} of income in this period has no invoice.</b> It came from a bank
      statement, the journal or a till. This return counts no tax on it,
      ${
        taxWithoutInvoice > 0
          ? html`but <b>${money(taxWithoutInvoice)}</b> of tax went to ${payable.code} ${payable.name} without an invoice. Add
            it when you file.`
          : 'so check whether you charged any.'
      }`,
    'warn',
  )
