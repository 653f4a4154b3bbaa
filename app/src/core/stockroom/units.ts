/** Units of measure: the shelf is always counted in an item's base unit, and its supplier may sell it by another. */
import { quantityFrom, textOf, wholeFrom } from '../input'
import { type Books, update } from '../ledger/books'
import { shareHalfUp } from '../ledger/money'
import { existingItem, existingItemById } from './items'

export interface Units {
  itemCode: string
  baseUnit?: string | null
  purchaseUnit?: string | null
  /** How many base units are in a purchase unit, in thousandths. */
  perPurchase?: number | null
}

/** The units of an item, as they are given to `setUnits`. */
export function unitsAsGiven(db: Books, itemCode: string): Omit<Units, 'itemCode'> {
  const { base_unit, purchase_unit, per_purchase_milli } = existingItem(db, itemCode)
  return { baseUnit: base_unit, purchaseUnit: purchase_unit, perPurchase: per_purchase_milli }
}

export function setUnits(db: Books, { itemCode, baseUnit, purchaseUnit, perPurchase }: Units): true {
  const item = existingItem(db, itemCode)
  const per = quantityFrom(
    perPurchase ?? 1000,
    'How many base units are in a purchase unit has to be a positive whole number of thousandths',
  )
  const [base, purchase] = [textOf(baseUnit).trim(), textOf(purchaseUnit).trim()]
  if (purchase && !base) throw new Error('Name the base unit too, or there is nothing to convert into')
  if (purchase && per === 1000) {
    throw new Error(`A ${purchase} of one ${base} is the same unit twice. Set how many ${base} are in a ${purchase}.`)
  }
  update(db, 'items', item.id, { base_unit: base, purchase_unit: purchase, per_purchase_milli: per })
  return true
}

export interface Converted {
  qtyMilli: number
  /** Empty when nobody has named it. */
  unit: string
  converted: boolean
  /** How many of the one unit are in the other, in thousandths. */
  per?: number
  /** The unit that it came from. */
  from?: string
}

interface Quantity {
  itemId: number
  qtyMilli: number
}

const NO_QUANTITY = 'A quantity has to be a positive whole number of thousandths'

/** A quantity as bought, in what the shelf is counted in. */
export function toBase(db: Books, { itemId, qtyMilli, unit }: Quantity & { unit?: string | null }): Converted {
  const { base_unit, purchase_unit, per_purchase_milli: per } = existingItemById(db, itemId)
  const quantity = quantityFrom(qtyMilli, NO_QUANTITY)
  if (unit === 'base' || !purchase_unit) return { qtyMilli: quantity, unit: base_unit, converted: false }
  const converted = shareHalfUp(quantity, per, 1000)
  return { qtyMilli: converted, unit: base_unit, converted: true, per, from: purchase_unit }
}

/** A quantity as counted, which may be nothing or less, in what the supplier sells. */
export function fromBase(db: Books, { itemId, qtyMilli }: Quantity): Converted {
  const { base_unit, purchase_unit, per_purchase_milli: per } = existingItemById(db, itemId)
  const quantity = wholeFrom(qtyMilli, NO_QUANTITY)
  if (!purchase_unit) return { qtyMilli: quantity, unit: base_unit, converted: false }
  return { qtyMilli: shareHalfUp(quantity, 1000, per), unit: purchase_unit, converted: true, per }
}
