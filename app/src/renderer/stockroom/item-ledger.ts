/** Everything that moved an item's stock. */
import { drawList, empty, html, modal, money, need, run } from '../frame'
import { units } from './units'

const KINDS: Record<string, string> = {
  open: 'opening',
  receipt: 'bought',
  sale: 'sold',
  adjust: 'counted',
  return: 'put back',
}

export async function showItemLedger({ code }: { code: string }): Promise<void> {
  const { item, moves } = await run('stock:ledger', { itemCode: code })
  modal(
    `${item.code} · ${item.name}`,
    html`<div class="sheet-list" id="moves"></div>`,
    html`<button class="btn" data-close>Close</button>`,
  )
  drawList(need('#moves'), {
    label: 'Movements',
    rows: moves,
    columns: [
      { head: 'Date', class: 'mono', cell: (move) => move.moved_on },
      { head: 'What', class: 'dim', width: '90px', cell: (move) => KINDS[move.kind] ?? move.kind },
      { head: 'Note', class: 'dim', cell: (move) => move.note || '—' },
      { head: 'Quantity', class: 'n', width: '86px', cell: (move) => units(move.qty_milli) },
      {
        head: 'Value',
        class: 'n',
        cell: (move) => html`<span class="${move.value_cents < 0 && 'neg'}">${money(move.value_cents)}</span>`,
      },
      { head: 'On hand', class: 'n', width: '86px', cell: (move) => units(move.runningQty) },
      { head: 'Worth', class: 'n', cell: (move) => money(move.runningValue) },
    ],
    empty: empty('Nothing has moved yet.', 'Buying some on a bill is what puts it on the shelf.'),
  })
}
