/** Random days among the shelves. */
import type { Books } from '../../src/core/ledger/books'
import { createItem } from '../../src/core/sales/items'
import { adjustStock } from '../../src/core/stockroom/adjusting'
import { fifoLayers } from '../../src/core/stockroom/fifo'
import { listStock, stockCheck, stockOf } from '../../src/core/stockroom/stock'
import { setCostMethod, trackItem } from '../../src/core/stockroom/tracking'
import { ITEMS, POSTING, type RoomDays } from '../chance'
import { ledgerOf, sum } from '../plain-sums'

export function furnish(db: Books): void {
  for (const code of ITEMS) {
    createItem(db, { code, name: code, revenueAccountCode: '4000' })
    trackItem(db, { itemCode: code })
  }
}

export const happenings: RoomDays['happenings'] = {
  'a count': {
    often: 2,
    happen(db, by) {
      const [itemCode, date] = [by.pick(ITEMS), by.day()]
      const countedMilli = by.pick([0, by.below(9000)])
      adjustStock(db, { itemCode, countedMilli, date, reason: 'Counted' })
      const { onHand, value } = stockOf(db, itemCode, date)
      if (onHand !== countedMilli || (countedMilli === 0 && value !== 0)) {
        throw new Error(`${countedMilli} counted of ${itemCode}, and the books then hold ${onHand}, worth ${value}`)
      }
    },
    earns: POSTING,
  },
  'a change of costing': {
    often: 1,
    happen: (db, by) => void setCostMethod(db, { itemCode: by.pick(ITEMS), method: by.pick(['average', 'fifo']) }),
  },
}

export const counts = ['SELECT COUNT(*) FROM stock_moves']

export const tieBacks: RoomDays['tieBacks'] = {
  stock: (db, asOf) => [
    sum(db, 'SELECT SUM(value_cents) FROM stock_moves WHERE moved_on <= @asOf', { asOf }),
    ledgerOf(db, '1300', asOf),
  ],
  'the check of stock': (db, asOf) => [stockCheck(db, { asOf }).rows[0]?.listed ?? 0, ledgerOf(db, '1300', asOf)],
  'the layers of stock': (db, asOf) => [
    listStock(db, { asOf }).map(({ id }) => fifoLayers(db, id, asOf).onHandMilli),
    listStock(db, { asOf }).map(({ onHand }) => onHand),
  ],
}
