/** Makes bills from purchase orders, and compares the two. Differences are reported, but never prevent the bill. */
import { textOf, wholeNumber } from '../../input'
import { type Books, change, insert, transact } from '../../ledger/books'
import { plainMoney, shareHalfAway, sumOf } from '../../ledger/money'
import { createBill, type NewBill } from '../bill-writing'
import type { BillLineInput } from '../lines'
import { refuseCancelled } from './order-steps'
import { existingPurchaseOrder, type PurchaseOrderLine, type PurchaseOrderView } from './purchase-orders'

/** A line of a bill, and the line of the order that it bills. */
export interface OrderedBillLine extends Partial<Omit<BillLineInput, 'accountId'>> {
  poLineId?: number | null
}

type MatchNote =
  | { kind: 'unordered'; line: number; description: string; what: string }
  | {
      kind: 'price'
      line: number
      description: string
      ordered: number
      billed: number
      difference: number
      what: string
    }
  | { kind: 'total'; ordered: number; billed: number; difference: number; what: string }

interface OrderMatch {
  poId: number
  number: string
  ordered: number
  /** The total of earlier bills for the order. */
  alreadyBilled: number
  billTotal: number
  notes: MatchNote[]
  agrees: boolean
}

/**
 * Compares the lines of a bill with an order. Each is compared with the full amount of its order line, even if an
 * earlier bill has covered a part, unless it says itself that it is for fewer.
 */
export const matchToOrder = (db: Books, poId: number, lines: OrderedBillLine[]): OrderMatch =>
  match(existingPurchaseOrder(db, poId), lines)

function match(order: PurchaseOrderView, lines: OrderedBillLine[]): OrderMatch {
  const { ordered, billed: alreadyBilled } = order.totals
  const billTotal = sumOf(lines, amountOf)
  const notes = lines.flatMap((line, index) => noteOn(order, line, index + 1) ?? [])
  const billed = alreadyBilled + billTotal
  if (billed > ordered) {
    const what = `This takes the total billed to ${plainMoney(billed)} against an order of ${plainMoney(ordered)}.`
    notes.push({ kind: 'total', ordered, billed, difference: billed - ordered, what })
  }
  return { poId: order.id, number: order.number, ordered, alreadyBilled, billTotal, notes, agrees: !notes.length }
}

function noteOn(order: PurchaseOrderView, bought: OrderedBillLine, line: number): MatchNote | null {
  const found = orderedLine(order, bought)
  if (!found) {
    const description = textOf(bought.description).trim()
    const what = `${description ? `"${description}"` : 'this line'} was not on the order.`
    return { kind: 'unordered', line, description, what }
  }
  const { description } = found
  const ordered = orderedFor(found, bought)
  const billed = amountOf(bought)
  const difference = billed - ordered
  if (difference === 0) return null
  const direction = difference > 0 ? 'more' : 'less'
  const what = `"${description}" was ordered at ${plainMoney(ordered)} and billed at ${plainMoney(billed)}, ${direction} by ${plainMoney(Math.abs(difference))}.`
  return { kind: 'price', line, description, ordered, billed, difference, what }
}

/** What the billed part of a line was ordered at: all of it, unless the bill says that it is for fewer. */
function orderedFor({ amount_cents, qty_milli }: PurchaseOrderLine, { qty }: OrderedBillLine): number {
  const billedMilli = wholeNumber(qty) ?? 0
  return billedMilli > 0 && billedMilli < qty_milli ? shareHalfAway(amount_cents, billedMilli, qty_milli) : amount_cents
}

/** The amount of a line, which may have come as text. */
const amountOf = ({ amount }: OrderedBillLine): number => Number(amount) || 0

const orderedLine = ({ lines }: PurchaseOrderView, { poLineId }: OrderedBillLine): PurchaseOrderLine | undefined =>
  lines.find(({ id }) => id === wholeNumber(poLineId))

export interface OrderBill extends Omit<NewBill, 'vendorId' | 'lines'> {
  poId: number
  /** The whole order if left out. */
  lines?: OrderedBillLine[] | null
}

/** Writes a bill for an order, and returns how the two compare. */
export function billAgainstOrder(db: Books, { poId, lines: given, ...bill }: OrderBill) {
  const order = existingPurchaseOrder(db, poId)
  refuseCancelled(order)
  const asked: OrderedBillLine[] = given?.length
    ? given
    : order.lines.map(({ id, amount_cents }) => ({ poLineId: id, amount: amount_cents }))
  const lines = asked.filter((line) => amountOf(line ?? {}) > 0)
  if (!lines.length) throw new Error('A bill needs at least one line with an amount on it')

  return transact(db, () => {
    const billId = createBill(db, {
      ...bill,
      vendorId: order.vendor_id,
      memo: textOf(bill.memo).trim() || `Against order ${order.number}.`,
      lines: lines.map((line) => billLine(order, line)),
    })
    insert(db, 'po_bills', { po_id: order.id, bill_id: billId })
    for (const [place, line] of lines.entries()) {
      const ordered = orderedLine(order, line)?.id ?? null
      change(db, 'UPDATE bill_lines SET po_line_id = ? WHERE bill_id = ? AND sort_order = ?', ordered, billId, place)
    }
    return { billId, match: match(order, lines) }
  })
}

function billLine(order: PurchaseOrderView, line: OrderedBillLine) {
  const ordered = orderedLine(order, line)
  return {
    itemCode: line.itemCode,
    qty: line.qty,
    description: line.description || ordered?.description,
    accountCode: line.accountCode || ordered?.account_code,
    amount: amountOf(line),
  }
}
