/** Units of measure. Stock is counted in an item's base unit, and may be bought in another, such as a box. */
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

/** An item's units in the form that `setUnits` takes. */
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

interface Converted {
  qtyMilli: number
  /** Empty when the unit has no name. */
  unit: string
  converted: boolean
  /** How many base units are in a purchase unit, in thousandths. */
  per?: number
  /** The unit from which the quantity was converted. */
  from?: string
}

interface Quantity {
  itemId: number
  qtyMilli: number
}

const NO_QUANTITY = 'A quantity has to be a positive whole number of thousandths'

/** Converts a quantity from the purchase unit to the base unit. */
export function toBase(db: Books, { itemId, qtyMilli, unit }: Quantity & { unit?: string | null }): Converted {
  const { base_unit, purchase_unit, per_purchase_milli: per } = existingItemById(db, itemId)
  const quantity = quantityFrom(qtyMilli, NO_QUANTITY)
  if (unit === 'base' || !purchase_unit) return { qtyMilli: quantity, unit: base_unit, converted: false }
  const converted = shareHalfUp(quantity, per, 1000)
  return { qtyMilli: converted, unit: base_unit, converted: true, per, from: purchase_unit }
}

/** Converts a quantity from the base unit to the purchase unit. It may be 0 or negative. */
export function fromBase(db: Books, { itemId, qtyMilli }: Quantity): Converted {
  const { base_unit, purchase_unit, per_purchase_milli: per } = existingItemById(db, itemId)
  const quantity = wholeFrom(qtyMilli, NO_QUANTITY)
  if (!purchase_unit) return { qtyMilli: quantity, unit: base_unit, converted: false }
  return { qtyMilli: shareHalfUp(quantity, 1000, per), unit: purchase_unit, converted: true, per }
}
