/** The dialog that says where a movement stood, and which lot it was. */
import type { Answer } from '../../api'
import type { StockMove } from '../../core/stockroom/moves'
import { api, type Choice, form, html, note, qty, read, selectField } from '../frame'

/** What a movement can be put down to. */
export interface Places {
  locations: Answer<'loc:list'>
  lots: Answer<'lots:list'>
}

export async function placeForm(move: StockMove, { locations, lots }: Places): Promise<void> {
  const choices = (
    records: { id: number; words: string }[],
    present: number | null,
    none: string,
  ): Choice<number | null>[] => [
    // What was said once can be said otherwise, but not taken back.
    ...(present === null ? [{ value: null, words: none }] : []),
    ...records.map(({ id, words }) => ({ value: id, words })),
  ]
  const places = locations.map(({ id, code, name }) => ({ id, words: `${code} ${name}` }))
  const batches = lots.map(({ id, code, expiry }) => ({ id, words: expiry ? `${code}, expires ${expiry}` : code }))
  const typed = {
    locationId: selectField(
      'Where',
      choices(places, move.location_id, 'Nobody has said: at the default'),
      move.location_id,
    ),
    lotId: selectField('Lot or serial', choices(batches, move.lot_id, 'None'), move.lot_id),
  }
  await form({
    title: `${qty(Math.abs(move.qty_milli))} ${move.qty_milli < 0 ? 'out' : 'in'} on ${move.moved_on}`,
    body: html`${locations.length > 0 && typed.locationId} ${lots.length > 0 && typed.lotId}
      ${note('This says where the goods stood and which lot they were. It changes neither how many there were nor what they were worth.')}`,
    yes: 'Save',
    submit: () => api('loc:place', { moveId: move.id, ...read(typed) }),
    done: 'Saved. Nothing was posted.',
  })
}
