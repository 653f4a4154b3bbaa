import { expect, test } from 'vitest'
import { fromBase, setUnits, toBase, type Units } from '../../src/core/stockroom/units'
import { openShop } from './shop'

const NO_QUANTITY = 'A quantity has to be a positive whole number of thousandths'

test('a case of twelve is bought by the case and counted by the each', () => {
  const db = openShop('EGG')
  const [to, from] = [
    (qtyMilli: number, unit?: string) => toBase(db, { itemId: 1, qtyMilli, unit }),
    (qtyMilli: number) => fromBase(db, { itemId: 1, qtyMilli }),
  ]
  expect([to(2000), from(2000)]).toEqual([
    { qtyMilli: 2000, unit: '', converted: false },
    { qtyMilli: 2000, unit: '', converted: false },
  ])
  setUnits(db, { itemCode: 'EGG', baseUnit: ' each ', purchaseUnit: 'case', perPurchase: 12_000 })
  expect(to(2000)).toEqual({ qtyMilli: 24_000, unit: 'each', converted: true, per: 12_000, from: 'case' })
  expect(to(2000, 'base')).toEqual({ qtyMilli: 2000, unit: 'each', converted: false })
  expect(from(30_000)).toEqual({ qtyMilli: 2500, unit: 'case', converted: true, per: 12_000 })
  expect([from(0).qtyMilli, from(-6000).qtyMilli]).toEqual([0, -500])
  setUnits(db, { itemCode: 'EGG', baseUnit: 'each', purchaseUnit: 'case', perPurchase: 12_500 })
  expect(to(1).qtyMilli).toBe(13)
  expect(() => to(0)).toThrow(NO_QUANTITY)
  expect(() => from(Number.NaN)).toThrow(NO_QUANTITY)
  expect(() => toBase(db, { itemId: 9, qtyMilli: 1 })).toThrow('No item 9')
})

test.each<[string, Partial<Units>]>([
  ['No item NONE', { itemCode: 'NONE' }],
  ['How many base units are in a purchase unit has to be', { perPurchase: 0 }],
  ['Name the base unit too, or there is nothing to convert into', { baseUnit: '', purchaseUnit: 'case' }],
  ['A case of one each is the same unit twice. Set how many each are in a case.', { purchaseUnit: 'case' }],
])('units are refused: %s', (sentence, wrong) => {
  const db = openShop('EGG')
  expect(() => setUnits(db, { itemCode: 'EGG', baseUnit: 'each', ...wrong })).toThrow(sentence)
  expect(setUnits(db, { itemCode: 'EGG', baseUnit: 'each' })).toBe(true)
})
