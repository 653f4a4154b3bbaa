/** Traces a lot from its supplier to the customers, for example to reach everybody in a recall. */
import { type Books, rows, value } from '../ledger/books'
import { sumOf } from '../ledger/money'
import { existingLot } from './lots'
import type { StockMove } from './moves'

/** The part of a movement that belongs to the lot, with the documents and people behind it. */
export interface TracedMove extends StockMove {
  invoice_number: string | null
  invoice_status: string | null
  issue_date: string | null
  customer_id: number | null
  customer_name: string | null
  customer_email: string | null
  bill_reference: string | null
  vendor_name: string | null
  location_code: string | null
}

export interface LotHolder {
  customerId: number
  name: string
  email: string
  qtyMilli: number
  /** The numbers of their invoices. */
  invoices: string[]
}

export function traceLot(db: Books, { lotId }: { lotId: number }) {
  const lot = existingLot(db, lotId)
  const moves = movesOfLot(db, lot.id)
  // Transfers between locations are left out. Goods that a void returned do not count as shipped.
  const traded = moves.filter(({ is_transfer }) => !is_transfer)
  const receivedMilli = quantityIn(traded.filter(cameIn))
  const goingOut = traded.filter((move) => !cameIn(move))
  const shippedMilli = 0 - quantityIn(goingOut)
  return {
    lot,
    moves,
    receivedMilli,
    shippedMilli,
    onHandMilli: receivedMilli - shippedMilli,
    /** The quantity that left without a customer. */
    untracedMilli: 0 - quantityIn(goingOut.filter(({ customer_id }) => customer_id === null)),
    /**
     * The quantity of the item that left without naming a lot, since this one arrived. Some of it may have been of this
     * lot.
     */
    unnamedMilli: leftUnnamed(db, lot.item_id, moves[0]?.moved_on),
    customers: holdersOf(goingOut),
  }
}

const leftUnnamed = (db: Books, itemId: number, since = '9999'): number =>
  value<number>(
    db,
    `SELECT IFNULL(-SUM(m.qty_milli - IFNULL((SELECT SUM(qty_milli) FROM move_lots WHERE move_id = m.id), 0)), 0)
     FROM stock_moves m LEFT JOIN invoices i ON i.id = m.invoice_id
     WHERE m.item_id = ? AND m.lot_id IS NULL AND m.qty_milli < 0 AND m.moved_on >= ?
       AND IFNULL(i.status, '') <> 'void' AND m.is_transfer IS NOT 1`,
    itemId,
    since,
  ) ?? 0

/** Whether a movement counts as incoming: it brought goods in, or reversed that. */
const cameIn = ({ kind, qty_milli }: TracedMove): boolean => (kind === 'return' ? qty_milli < 0 : qty_milli > 0)

const quantityIn = (moves: TracedMove[]): number => sumOf(moves, ({ qty_milli }) => qty_milli)

const movesOfLot = (db: Books, lotId: number): TracedMove[] =>
  rows(
    db,
    `SELECT m.*, p.qty_milli, i.number AS invoice_number, i.status AS invoice_status, i.issue_date, i.customer_id,
       c.name AS customer_name, c.email AS customer_email, b.reference AS bill_reference, v.name AS vendor_name,
       l.code AS location_code
     FROM (
       SELECT id, qty_milli FROM stock_moves WHERE lot_id = @lotId
       UNION ALL SELECT move_id, qty_milli FROM move_lots WHERE lot_id = @lotId) p
     JOIN stock_moves m ON m.id = p.id
     LEFT JOIN invoices i ON i.id = m.invoice_id LEFT JOIN customers c ON c.id = i.customer_id
     LEFT JOIN bills b ON b.id = m.bill_id LEFT JOIN vendors v ON v.id = b.vendor_id
     LEFT JOIN locations l ON l.id = m.location_id
     ORDER BY m.moved_on, m.id`,
    { lotId },
  )

/**
 * The customers who received the lot, the largest quantity first. Voided invoices are left out, since their goods came
 * back.
 */
function holdersOf(goingOut: TracedMove[]): LotHolder[] {
  const holders = new Map<number, LotHolder>()
  for (const { customer_id, customer_name, customer_email, invoice_number, invoice_status, qty_milli } of goingOut) {
    if (customer_id === null || invoice_status === 'void') continue
    const person = { customerId: customer_id, name: customer_name ?? '', email: customer_email ?? '' }
    const { qtyMilli, invoices } = holders.get(customer_id) ?? { qtyMilli: 0, invoices: [] }
    const numbers = new Set([...invoices, invoice_number ?? ''])
    holders.set(customer_id, { ...person, qtyMilli: qtyMilli - qty_milli, invoices: [...numbers] })
  }
  return [...holders.values()].sort((one, other) => other.qtyMilli - one.qtyMilli)
}
