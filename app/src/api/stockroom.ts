/** The operations of stock: what is on hand, what it cost, and counting it. */
import type { Period } from '../core/ledger/ranges'
import { adjustStock } from '../core/stockroom/adjusting'
import { fifoCost, fifoLayers } from '../core/stockroom/fifo'
import { itemByCode } from '../core/stockroom/items'
import { itemLedger, listStock, stockCheck, stockOf } from '../core/stockroom/stock'
import { costMethodOf, setCostMethod, trackItem, untrackItem } from '../core/stockroom/tracking'
import { onBooks } from './engine'

interface ByItemCode {
  itemCode: string
}

interface ByItemId {
  itemId: number
  asOf?: string | null
}

export const stockroom = {
  'stock:list': onBooks(listStock),
  'stock:item': onBooks((db, { itemCode }: ByItemCode) => stockOf(db, itemCode)),
  'stock:track': onBooks(trackItem),
  'stock:untrack': onBooks(untrackItem),
  'stock:adjust': onBooks(adjustStock),
  'stock:check': onBooks(stockCheck),
  'stock:ledger': onBooks((db, { itemCode, ...period }: ByItemCode & Period) => itemLedger(db, itemCode, period)),
  'stock:method': onBooks((db, { itemCode }: ByItemCode) => {
    const item = itemByCode(db, itemCode)
    return item && costMethodOf(db, item.id)
  }),
  'stock:setMethod': onBooks(setCostMethod),
  'stock:layers': onBooks((db, { itemId, asOf }: ByItemId) => fifoLayers(db, itemId, asOf)),
  'stock:fifo': onBooks(fifoCost),
}
