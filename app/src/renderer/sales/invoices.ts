/** The screen of invoices, and how the search palette finds one. */
import type { Answer } from '../../api'
import { newCustomer } from '../customers'
import {
  api,
  button,
  type Column,
  CTRL,
  empty,
  finders,
  html,
  inParts,
  list,
  money,
  moneyIfAny,
  opens,
  panel,
  screens,
} from '../frame'
import { owedOn, statusPill } from '../trade/settled'
import { invoiceForm } from './invoice-form'
import { showInvoice } from './invoice-view'
import { itemsForm } from './items'
import { statementForm } from './statement-run'

const parts = inParts((part) => api('invoices:list', part))

const PDF: Column<Answer<'invoices:list'>[number]> = {
  head: 'PDF',
  class: 'state dim',
  cell: ({ pdf_path }) => pdf_path && 'saved',
  isSpare: true,
}

screens.invoices = async () => {
  const invoices = await parts.first()
  return {
    buttons: html`${button('Items', opens(itemsForm))} ${button('New customer', opens(newCustomer))} ${button('Statements', opens(statementForm))}
      ${button(html`New invoice <span class="dim">${CTRL}+I</span>`, opens(invoiceForm), 'primary')}`,
    body: panel(
      '',
      list({
        label: 'Invoices',
        rows: invoices,
        more: parts.more,
        columns: [
          { head: 'Number', class: 'mono', cell: ({ as_known, number }) => as_known ?? number },
          { head: 'Customer', cell: (invoice) => invoice.customer_name },
          { head: 'Issued', class: 'mono', cell: (invoice) => invoice.issue_date, isSpare: true },
          { head: 'Due date', class: 'mono', cell: (invoice) => invoice.due_date },
          { head: 'Total', class: 'n', cell: (invoice) => money(invoice.totals.total), isSpare: 'later' },
          { head: 'Still owed', class: 'n', cell: (invoice) => moneyIfAny(owedOn(invoice)) },
          { head: 'Status', class: 'state', cell: (invoice) => statusPill(invoice) },
          ...(invoices.some(({ pdf_path }) => pdf_path) ? [PDF] : []),
        ],
        open: (invoice) => opens(showInvoice, invoice.id),
        empty: empty('No invoices yet.', `Press ${CTRL}+I to write one.`),
      }),
    ),
  }
}

finders.invoices = async (typed, limit) => {
  const invoices = await api('invoices:list', { search: typed, limit })
  return invoices.map(({ id, number, as_known, customer_name, totals }) => ({
    words: `Invoice ${as_known ?? number}, ${customer_name}`,
    note: money(totals.total),
    icon: 'i-invoice',
    open: () => showInvoice(id),
  }))
}
