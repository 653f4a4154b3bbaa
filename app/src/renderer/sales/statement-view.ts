/** A single customer's statement: the unpaid invoices, or everything since a date. */
import type { StatementOfAccount, StatementPeriod } from '../../core/sales/statements'
import { api, button, html, list, type Markup, modal, money, moneyIfAny, prints } from '../frame'

export const showStatement = (customerId: number, { asOf, from }: StatementPeriod): Promise<void> =>
  modal(async () => {
    const statement = await api('statements:one', { customerId, asOf, from })
    return {
      title: `${statement.customer.name} · ${from ? `${from} to ` : 'as at '}${asOf}`,
      body: from ? activity(statement) : openItems(statement),
      buttons: button('Print', prints('statements:page', { customerId, asOf, from })),
      hint: html`Amount due <b>${money(statement.amountDue)}</b>`,
    }
  })
showStatement.comesTo = 'statements:one' as const

const openItems = ({ openItems, closing }: StatementOfAccount): Markup =>
  list({
    label: 'Open invoices',
    rows: openItems,
    columns: [
      { head: 'Date', class: 'mono', cell: (item) => item.date },
      { head: 'Invoice', class: 'mono', cell: (item) => item.asKnown ?? item.number },
      { head: 'Due', class: 'mono', cell: (item) => item.due },
      { head: 'Amount', class: 'n', cell: (item) => money(item.total) },
      { head: 'Settled', class: 'n', cell: (item) => moneyIfAny(item.paid + item.credited) },
      { head: 'Outstanding', class: 'n', cell: (item) => money(item.balance), total: money(closing) },
    ],
  })

function activity({ from, opening, rows }: StatementOfAccount): Markup {
  const before = { date: from, detail: 'Brought forward', charge: 0, credit: 0, balance: opening }
  const events = rows.map((event) => ({
    ...event,
    detail: event.kind === 'invoice' ? `Invoice ${event.asKnown ?? event.ref}, due ${event.due}` : event.detail,
  }))
  return list({
    label: 'Activity',
    rows: [before, ...events],
    columns: [
      { head: 'Date', class: 'mono', cell: (event) => event.date },
      { head: 'What happened', cell: (event) => event.detail },
      { head: 'Charged', class: 'n', cell: (event) => moneyIfAny(event.charge) },
      { head: 'Settled', class: 'n', cell: (event) => moneyIfAny(event.credit) },
      { head: 'Balance', class: 'n', cell: (event) => money(event.balance) },
    ],
  })
}
