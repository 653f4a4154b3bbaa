/** The dialog that records what was delivered for a purchase order. */
import type { PurchaseOrderView } from '../../core/purchasing/purchase-orders'
import { api, documentDate, form, html, note, panel, qty, quantityField, read, table, textField } from '../frame'
import { unitColumn, unitOfOrdered } from './goods'

export async function receiveForm({ id, number, lines }: PurchaseOrderView): Promise<void> {
  const typed = {
    receivedOn: documentDate('Date it arrived'),
    note: textField('Delivery note', '', { placeholder: 'their docket number' }),
  }
  const items = await api('items:list')
  const arriving = lines.map((line) => {
    const toCome = Math.max(0, line.qty_milli - line.received_milli)
    return { line, now: { lineId: line.id, qty: quantityField('Arrived now', toCome, { blank: 0 }) } }
  })
  await form({
    title: `What arrived against ${number}`,
    body: html`<div class="row2">${typed.receivedOn} ${typed.note}</div>
      ${panel(
        '',
        table({
          label: 'What arrived',
          rows: arriving,
          columns: [
            { head: 'What', cell: ({ line }) => line.description },
            { head: 'Ordered', class: 'n', cell: ({ line }) => qty(line.qty_milli) },
            { head: 'Already in', class: 'n', cell: ({ line }) => qty(line.received_milli) },
            { head: 'Arrived now', class: 'n typed', cell: ({ now }) => now.qty },
            ...unitColumn(arriving, ({ line }) => unitOfOrdered(line, items)),
          ],
        }),
      )}
      ${note(
        'This records quantities only. Nothing reaches the books until the bill arrives, which is the one document that says what it costs.',
      )}`,
    yes: 'Record it',
    submit: () => api('po:receive', { poId: id, ...read(typed), lines: arriving.map(({ now }) => read(now)) }),
    done: ({ warnings }) => (warnings.length ? { warning: warnings.join(' ') } : 'Delivery recorded. Nothing posted.'),
  })
}
receiveForm.comesTo = 'po:receive' as const
