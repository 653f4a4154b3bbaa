/** The dialog that says where a movement stood, and which lot it was. */
import type { Answer } from '../../api'
import type { StockMove } from '../../core/stockroom/moves'
import { api, byId, type Choice, form, html, note, qty, read, selectField } from '../frame'

/** What a movement can be put down to. */
export interface Places {
  locations: Answer<'loc:list'>
  lots: Answer<'lots:list'>
}

export async function placeForm(move: StockMove, { locations, lots }: Places): Promise<void> {
  const { id: moveId, moved_on, qty_milli, location_id, lot_id } = move
  const inUse = locations.filter(({ id, archived_at }) => !archived_at || id === location_id)
  const batches = lots.map(({ id, code, expiry }) => ({
    value: id,
    words: expiry ? `${code}, expires ${expiry}` : code,
  }))
  const typed = {
    locationId: selectField('Where', orNone(byId(inUse), location_id, 'Nobody has said: at the default'), location_id),
    lotId: selectField('Lot or serial', orNone(batches, lot_id, 'None'), lot_id),
  }
  await form({
    title: `${qty(Math.abs(qty_milli))} ${qty_milli < 0 ? 'out' : 'in'} on ${moved_on}`,
    body: html`${locations.length > 0 && typed.locationId} ${lots.length > 0 && typed.lotId}
      ${note(
        'This says where the goods stood and which lot they were. It changes neither how many there were nor what they were worth.',
      )}`,
    yes: 'Save',
    submit: () => api('loc:place', { moveId, ...read(typed) }),
    done: 'Saved. Nothing was posted.',
  })
}
placeForm.comesTo = 'loc:place' as const

/** What was said once can be said otherwise, but not taken back. */
const orNone = (choices: Choice<number>[], present: number | null, none: string): Choice<number | null>[] =>
  present === null ? [{ value: null, words: none }, ...choices] : choices
