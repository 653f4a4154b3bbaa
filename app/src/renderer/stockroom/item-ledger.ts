/** Everything that moved an item's stock, and the layers that it is costed from. */
import type { FifoLayer } from '../../core/stockroom/fifo'
import type { CostMethod } from '../../core/stockroom/stock'
import { drawList, empty, html, type Markup, modal, money, need, onChange, run, select, toast, value } from '../frame'
import { units } from './units'

const KINDS: Record<string, string> = {
  open: 'opening',
  receipt: 'bought',
  sale: 'sold',
  adjust: 'counted',
  return: 'put back',
}

export async function showItemLedger({ id, code }: { id: number; code: string }): Promise<void> {
  const [{ item, moves }, method] = await Promise.all([
    run('stock:ledger', { itemCode: code }),
    run('stock:method', { itemCode: code }),
  ])
  const layers = method === 'fifo' ? (await run('stock:layers', { itemId: id })).layers : null
  modal(
    `${item.code} · ${item.name}`,
    html`${layers && html`${layersOf(layers)}<h3>Everything that moved</h3>`}
      <div class="sheet-list" id="moves"></div>`,
    html`<span class="left method">${select('costMethod', METHODS, method, { label: 'How a sale is costed' })}</span>
      <button class="btn" data-close>Close</button>`,
  )
  onChange('#costMethod', async () => {
    const { note } = await run('stock:setMethod', { itemCode: code, method: value('#costMethod') as CostMethod })
    if (note) toast(note)
    await showItemLedger({ id, code })
  })
  drawList(need('#moves'), {
    label: 'Movements',
    rows: moves,
    columns: [
      { head: 'Date', class: 'mono', cell: (move) => move.moved_on },
      { head: 'What', class: 'dim', width: '90px', cell: (move) => KINDS[move.kind] ?? move.kind },
      { head: 'Note', class: 'dim', cell: (move) => move.note || '—' },
      { head: 'Quantity', class: 'n', cell: (move) => units(move.qty_milli) },
      {
        head: 'Value',
        class: 'n',
        cell: (move) => html`<span class="${move.value_cents < 0 && 'neg'}">${money(move.value_cents)}</span>`,
      },
      { head: 'On hand', class: 'n', cell: (move) => units(move.runningQty) },
      { head: 'Worth', class: 'n', cell: (move) => money(move.runningValue) },
    ],
    empty: empty('Nothing has moved yet.', 'Buying some on a bill is what puts it on the shelf.'),
  })
}

const METHODS = [
  { value: 'average', words: 'A sale costs the average of what was paid' },
  { value: 'fifo', words: 'A sale costs what the oldest stock did' },
] as const

const layersOf = (layers: FifoLayer[]): Markup =>
  html`<table aria-label="Layers">
    <thead><tr><th>On the shelf since</th><th class="n">Quantity</th><th class="n">Each</th><th class="n">Value</th></tr></thead>
    <tbody>
      ${layers.map(
        ({ on, qty, value }) => html`<tr>
          <td class="mono">${on}</td>
          <td class="n">${units(qty)}</td>
          <td class="n dim">${money(Math.round((value / qty) * 1000))}</td>
          <td class="n">${money(value)}</td>
        </tr>`,
      )}
    </tbody>
  </table>`
