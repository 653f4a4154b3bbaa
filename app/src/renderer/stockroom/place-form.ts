/** The dialog that sets the location and the lots of a movement. */
import type { Answer } from '../../api'
import { sumOf } from '../../core/ledger/money'
import type { PartOfLot } from '../../core/stockroom/places/move-lots'
import type { LedgerMove } from '../../core/stockroom/stock'
import {
  api,
  byId,
  type Choice,
  editing,
  type Field,
  form,
  html,
  note,
  qty,
  quantityField,
  selectField,
  type TypedLines,
  typedLines,
} from '../frame'

/** The locations and lots to choose from. */
export interface Places {
  locations: Answer<'loc:list'>
  lots: Answer<'lots:list'>
}

export async function placeForm(move: LedgerMove, { locations, lots }: Places): Promise<void> {
  const { id: moveId, moved_on, qty_milli, location_id } = move
  const inUse = locations.filter(({ id, archived_at }) => !archived_at || id === location_id)
  const where = selectField('Where', orNone(byId(inUse), location_id), location_id)
  const parts = lotsOf(move, lots)
  const edit = editing(() => ({ locationId: where.value, lots: parts.typed }), { locationId: where, lots: parts })
  await form({
    title: `${qty(Math.abs(qty_milli))} ${qty_milli < 0 ? 'out' : 'in'} on ${moved_on}`,
    body: html`${locations.length > 0 && where} ${lots.length > 0 && parts}
      ${note(
        'This says where the goods stood and which lots they were. It changes neither how many there were nor what they were worth.',
      )}`,
    yes: 'Save',
    submit: () => edit.save((changes) => api('loc:place', { moveId, ...changes })),
    done: 'Saved. Nothing was posted.',
  })
}
placeForm.comesTo = 'loc:place' as const

/** A location can be changed later, but not removed, so "none" is offered only while there is none. */
const orNone = (choices: Choice<number>[], present: number | null): Choice<number | null>[] =>
  present === null ? [{ value: null, words: 'Nobody has said: at the default' }, ...choices] : choices

interface Line {
  lotId: Field<number>
  qtyMilli: Field<number>
}

const NONE = { value: 0, words: 'None' }

const isBlank = ({ lotId }: Line): boolean => lotId.value === NONE.value

/** The lines for the movement's lots. A new line starts with the quantity that is left. */
function lotsOf({ qty_milli, lots: named }: LedgerMove, lots: Places['lots']): TypedLines<Line, PartOfLot> {
  const choices = lots.map(({ id, code, expiry }) => ({
    value: id,
    words: expiry ? `${code}, expires ${expiry}` : code,
  }))
  let lines: TypedLines<Line, PartOfLot> | null = null
  const left = (): number => {
    const taken = lines?.lines.filter((line) => !isBlank(line)) ?? []
    return Math.max(0, Math.abs(qty_milli) - sumOf(taken, ({ qtyMilli }) => qtyMilli.valueIfAny ?? 0))
  }
  lines = typedLines({
    label: 'Lots',
    add: 'Another lot',
    presets: named,
    line: (preset?: PartOfLot): Line => ({
      lotId: selectField('Lot or serial', [NONE, ...choices], preset?.lotId),
      qtyMilli: quantityField('How many', preset?.qtyMilli ?? left()),
    }),
    isBlank,
  })
  return lines
}
