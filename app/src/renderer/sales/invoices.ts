/** The invoices, newest first, with what each still owes. */
import type { Answer } from '../../api'
import {
  api,
  drawList,
  empty,
  finders,
  html,
  inParts,
  type Markup,
  money,
  moneyIfAny,
  need,
  newPage,
  onClick,
  pill,
  screens,
} from '../frame'
import { newCustomer } from './customers'
import { invoiceForm } from './invoice-form'
import { showInvoice } from './invoice-view'
import { itemsForm } from './items'
import { statementForm } from './statement-run'

type Listed = Answer<'invoices:list'>[number]

const list = inParts((part) => api('invoices:list', part))

screens.invoices = async () => {
  const page = newPage()
  const invoices = await list.first()
  page.draw(
    html`<section class="panel" id="invoices"></section>`,
    html`<button class="btn" id="openItems">Items</button>
      <button class="btn" id="newCustomer">New customer</button>
      <button class="btn" id="openStatements">Statements</button>
      <button class="btn primary" id="newInvoice">New invoice <span class="dim">Ctrl+I</span></button>`,
  )
  onClick('#openItems', itemsForm)
  onClick('#newCustomer', newCustomer)
  onClick('#openStatements', statementForm)
  onClick('#newInvoice', invoiceForm)
  drawList(need('#invoices'), {
    label: 'Invoices',
    rows: invoices,
    more: list.more,
    columns: [
      { head: 'Number', class: 'mono', width: '82px', cell: (invoice) => invoice.number },
      { head: 'Customer', cell: (invoice) => invoice.customer_name },
      { head: 'Issued', class: 'mono roomy', cell: (invoice) => invoice.issue_date },
      { head: 'Due date', class: 'mono', cell: (invoice) => invoice.due_date },
      { head: 'Total', class: 'n', width: '100px', cell: (invoice) => money(invoice.totals.total) },
      { head: 'Still owed', class: 'n', width: '104px', cell: (invoice) => moneyIfAny(invoice.totals.balance) },
      { head: 'Status', width: '114px', cell: statusPill },
      ...(invoices.some(({ pdf_path }) => pdf_path)
        ? [{ head: 'PDF', class: 'dim roomy', width: '74px', cell: ({ pdf_path }: Listed) => pdf_path && 'saved' }]
        : []),
    ],
    open: (invoice) => showInvoice(invoice.id),
    empty: empty('No invoices yet.', 'Press Ctrl+I to write one.'),
  })
}

function statusPill({ status, totals }: Listed): Markup {
  if (status === 'void') return pill('void', 'bad')
  if (status === 'draft') return pill('draft')
  if (totals.balance === 0) return pill('paid', 'ok')
  return pill(totals.paid > 0 ? 'part paid' : 'issued', 'warn')
}

finders.invoices = async (typed, limit) => {
  const invoices = await api('invoices:list', { search: typed, limit })
  return invoices.map(({ id, number, customer_name, totals }) => ({
    words: `Invoice ${number}, ${customer_name}`,
    note: money(totals.total),
    icon: 'i-invoice',
    open: () => showInvoice(id),
  }))
}
