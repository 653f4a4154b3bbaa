/** Everything that moved an item's stock. */
import { api, empty, html, list, modal, money, qty, signed } from '../frame'

const KINDS: Record<string, string> = {
  open: 'opening',
  receipt: 'bought',
  sale: 'sold',
  adjust: 'counted',
  return: 'put back',
}

export const showItemLedger = ({ code }: { code: string }): Promise<void> =>
  modal(async () => {
    const { item, moves } = await api('stock:ledger', { itemCode: code })
    return {
      title: `${item.code} · ${item.name}`,
      body: list({
        label: 'Movements',
        rows: moves,
        columns: [
          { head: 'Date', class: 'mono', cell: (move) => move.moved_on },
          { head: 'What', class: 'state dim', cell: (move) => KINDS[move.kind] ?? move.kind },
          { head: 'Note', class: 'dim', cell: (move) => move.note || '—' },
          { head: 'Quantity', class: 'n', cell: (move) => signed(move.qty_milli, qty) },
          { head: 'Value', class: 'n', cell: (move) => signed(move.value_cents, money) },
          { head: 'On hand', class: 'n', cell: (move) => signed(move.runningQty, qty) },
          { head: 'Worth', class: 'n', cell: (move) => signed(move.runningValue, money) },
        ],
        empty: empty('Nothing has moved yet.', 'Buying some on a bill is what puts it on the shelf.'),
      }),
      foot: html`<button class="btn" data-close>Close</button>`,
    }
  })
