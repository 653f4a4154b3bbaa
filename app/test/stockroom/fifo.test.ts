import { expect, test } from 'vitest'
import { addDays } from '../../src/core/dates'
import { transact } from '../../src/core/ledger/books'
import { sumOf } from '../../src/core/ledger/money'
import { fifoCost, fifoLayers } from '../../src/core/stockroom/costing/fifo'
import { recordMove } from '../../src/core/stockroom/moves'
import { chance } from '../chance'
import { openShop } from './shop'

/** Takes a quantity from the oldest purchases, and returns what it had cost. */
function take(layers: { qty: number; value: number }[], qtyMilli: number): number {
  let [wanted, cost] = [qtyMilli, 0]
  for (let layer = layers[0]; layer && wanted > 0; layer = layers[0]) {
    const taken = Math.min(layer.qty, wanted)
    const value = Math.floor((2 * layer.value * taken + layer.qty) / (2 * layer.qty))
    cost += value
    wanted -= taken
    layer.qty -= taken
    layer.value -= value
    if (layer.qty === 0) layers.shift()
  }
  return cost
}

test('after thousands of movements, what is left is the same as if each of them had been counted by hand', () => {
  const db = openShop('BOLT')
  const by = chance(1)
  const layers: { qty: number; value: number }[] = []
  transact(db, () => {
    for (let turn = 0; turn < 2500; turn++) {
      const held = sumOf(layers, ({ qty }) => qty)
      const move = { item_id: 1, moved_on: addDays('2016-01-01', turn / 3), entry_id: null, note: '' }
      if (held < 5000 || by.below(100) < 40) {
        const layer = { qty: 1 + by.below(9000), value: by.below(9000) }
        layers.push(layer)
        recordMove(db, { ...move, kind: 'receipt', qty_milli: layer.qty, value_cents: layer.value })
      } else {
        const qtyMilli = 1 + by.below(Math.min(held, 9000))
        const cost = take(layers, qtyMilli)
        expect(fifoCost(db, { itemId: 1, qtyMilli }).cost, `turn ${turn}`).toBe(cost)
        recordMove(db, { ...move, kind: 'sale', qty_milli: -qtyMilli, value_cents: -cost })
      }
    }
  })
  expect(fifoLayers(db, 1).layers).toMatchObject(layers)
})
