/** Everything that moved an item's stock, with where it stood and which lot it was. */
import type { Answer } from '../../api'
import { api, button, type Column, empty, html, list, mayAsk, modal, money, opens, qty, signed } from '../frame'
import { type Places, placeForm } from './place-form'
import { showRecipe } from './recipe'

type Move = Answer<'stock:ledger'>['moves'][number]

const KINDS: Record<string, string> = {
  open: 'opening',
  receipt: 'bought',
  sale: 'sold',
  adjust: 'counted',
  return: 'put back',
}

export const showItemLedger = (stocked: { id: number; code: string }): Promise<void> =>
  modal(async () => {
    const [{ item, moves }, locations, lots] = await Promise.all([
      api('stock:ledger', { itemCode: stocked.code }),
      api('loc:list', { includeArchived: true }),
      api('lots:list', { itemId: stocked.id }),
    ])
    const canPlace = locations.length + lots.length > 0
    return {
      title: `${item.code} · ${item.name}`,
      body: html`${
        canPlace &&
        mayAsk('loc:place') &&
        moves.length > 0 &&
        html`<p class="dim">Click on a movement to say where it stood, or which lot it was.</p>`
      }
        ${list({
          label: 'Movements',
          rows: moves,
          columns: [
            { head: 'Date', class: 'mono', cell: (move) => move.moved_on },
            { head: 'What', class: 'state dim', cell: (move) => KINDS[move.kind] ?? move.kind },
            { head: 'Note', class: 'dim', cell: (move) => move.note || '—' },
            ...placed({ locations, lots }),
            { head: 'Quantity', class: 'n', cell: (move) => signed(move.qty_milli, qty) },
            { head: 'Value', class: 'n', cell: (move) => signed(move.value_cents, money) },
            { head: 'On hand', class: 'n', cell: (move) => signed(move.runningQty, qty) },
            { head: 'Worth', class: 'n', cell: (move) => signed(move.runningValue, money) },
          ],
          open: canPlace ? (move) => opens(placeForm, move, { locations, lots }) : undefined,
          empty: empty('Nothing has moved yet.', 'Buying some on a bill is what puts it on the shelf.'),
        })}`,
      buttons: button('Recipe', opens(showRecipe, stocked)),
    }
  })
showItemLedger.comesTo = 'stock:ledger' as const

/** The columns of a company that has places, or of an item that has lots. */
function placed({ locations, lots }: Places): Column<Move>[] {
  const codeIn = (records: { id: number; code: string }[], id: number | null) =>
    records.find((record) => record.id === id)?.code ?? '—'
  const where = { head: 'Where', class: 'code dim', cell: (move: Move) => codeIn(locations, move.location_id) }
  const lot = { head: 'Lot', class: 'code dim', cell: (move: Move) => codeIn(lots, move.lot_id) }
  return [...(locations.length ? [where] : []), ...(lots.length ? [lot] : [])]
}
