import { beforeEach, expect, test } from 'vitest'
import { closeChecklist } from '../../src/core/closing/checklist/checklist'
import { type Books, value } from '../../src/core/ledger/books'
import { setLockDate } from '../../src/core/ledger/open-period'
import { voidBill } from '../../src/core/purchasing/bill-entering'
import { getBill, listBills } from '../../src/core/purchasing/bills'
import { billAgainstOrder, matchToOrder, type OrderBill } from '../../src/core/purchasing/orders/order-billing'
import { type Delivery, receiveAgainst } from '../../src/core/purchasing/orders/order-receiving'
import {
  cancelPurchaseOrder,
  closePurchaseOrder,
  sendPurchaseOrder,
} from '../../src/core/purchasing/orders/order-steps'
import {
  createPurchaseOrder,
  type NewPurchaseOrder,
  nextPoNumber,
} from '../../src/core/purchasing/orders/order-writing'
import { getPurchaseOrder, listPurchaseOrders } from '../../src/core/purchasing/orders/purchase-orders'
import { createVendor } from '../../src/core/purchasing/vendors'
import { createItem } from '../../src/core/sales/items'
import { trackItem } from '../../src/core/stockroom/tracking'
import { newBooks } from '../books'

let db: Books
const date = '2026-03-02'

beforeEach(() => {
  db = newBooks()
  createVendor(db, { name: 'Ben', defaultAccountCode: '5000' })
})

const timber = { description: 'Timber', qty: 10_000, unitPrice: 1000 }
const order = (more: Partial<NewPurchaseOrder> = {}) =>
  createPurchaseOrder(db, { vendorId: 1, orderDate: date, lines: [timber], ...more })
const receive = (poId: number, qty: number, more: Partial<Delivery> = {}) =>
  receiveAgainst(db, { poId, receivedOn: date, lines: [{ lineId: poId, qty }], ...more })
const bill = (poId: number, more: Partial<OrderBill> = {}) => billAgainstOrder(db, { poId, billDate: date, ...more })

test.each<[string, Partial<NewPurchaseOrder>]>([
  ['An order needs a date, as YYYY-MM-DD', { orderDate: '' }],
  ['The expected date must be YYYY-MM-DD', { expectedDate: '' }],
  ['An order needs at least one line', { lines: [] }],
  ['No vendor 9', { vendorId: 9 }],
  ['Line 2: needs a description', { lines: [timber, { ...timber, description: ' ' }] }],
  ['Line 1: needs an account', { lines: [{ ...timber, accountCode: '9999' }] }],
  [
    'Line 1: an order cannot be coded to 4000 Sales, which is a revenue account.',
    { lines: [{ ...timber, accountCode: '4000' }] },
  ],
  ['Line 1: quantity must be a positive whole number of thousandths', { lines: [{ ...timber, qty: 0 }] }],
  ['Line 1: unit price must be whole cents', { lines: [{ ...timber, unitPrice: -1 }] }],
])('an order is refused with "%s", and takes no number', (sentence, input) => {
  expect(() => order(input)).toThrow(sentence)
  expect(nextPoNumber(db)).toBe('PO1001')
})

test('an order is sent, arrives in two parts, and is closed and sent again', () => {
  const id = order({
    lines: [timber, { description: 'Nails', unitPrice: 999, qty: 1500, accountCode: '6700' }, { ...timber, qty: null }],
  })
  expect(getPurchaseOrder(db, id)).toMatchObject({
    number: 'PO1001',
    status: 'draft',
    vendor_name: 'Ben',
    receiving: 'none',
    lines: [{ account_code: '5000' }, { account_code: '6700', amount_cents: 1499 }, { qty_milli: 1000 }],
    totals: { ordered: 12_499, billed: 0, outstanding: 12_499 },
  })
  sendPurchaseOrder(db, { poId: id, on: '2026-03-03' })
  expect(sendPurchaseOrder(db, { poId: id, on: '2026-03-09' }).sent_at).toBe('2026-03-03')

  expect(receive(id, 4000)).toEqual({ receiptId: 1, lines: 1, warnings: [] })
  expect(getPurchaseOrder(db, id)?.receiving).toBe('part')
  const lines = [1, 2, 3].map((lineId) => ({ lineId, qty: 7500 }))
  expect(receive(id, 0, { lines }).warnings).toEqual([
    '"Timber": 11.5 received against 10 ordered.',
    '"Nails": 7.5 received against 1.5 ordered.',
    '"Timber": 7.5 received against 1 ordered.',
  ])
  expect(getPurchaseOrder(db, id)).toMatchObject({ receiving: 'all', receipts: [{ id: 1 }, { id: 2 }] })
  expect(value(db, 'SELECT COUNT(*) FROM journal_entries')).toBe(0)

  expect(() => closePurchaseOrder(db, { poId: id, reason: ' ' })).toThrow('Say why this order is being closed.')
  closePurchaseOrder(db, { poId: id, reason: 'The rest never came' })
  expect(() => closePurchaseOrder(db, { poId: id, reason: 'Again' })).toThrow('PO1001 is already closed.')
  expect(sendPurchaseOrder(db, { poId: id }).status).toBe('sent')
})

test.each<[string, Partial<Delivery>]>([
  ['No order 9', { poId: 9 }],
  ['A delivery needs a date, as YYYY-MM-DD', { receivedOn: '' }],
  ['Say what arrived', { lines: [] }],
  ['PO1001 has no line 2', { lines: [{ lineId: 2, qty: 1 }] }],
  ['Nothing was marked as arrived', { lines: [{ lineId: 1, qty: 0 }] }],
])('a delivery is refused with "%s"', (sentence, input) => {
  order()
  order()
  expect(() => receive(1, 1000, input)).toThrow(sentence)
  expect(value(db, 'SELECT COUNT(*) FROM po_receipts')).toBe(0)
})

test('an order is billed whole when nobody says what, and a second bill is noted as too much', () => {
  const id = order()
  const first = bill(id, { lines: [], enter: true })
  expect(first.match).toMatchObject({ agrees: true, ordered: 10_000, alreadyBilled: 0, billTotal: 10_000 })
  expect(getBill(db, first.billId)).toMatchObject({
    derivedStatus: 'unpaid',
    memo: 'Against order PO1001.',
    lines: [{ description: 'Timber', code: '5000', amount_cents: 10_000 }],
  })
  expect(bill(id).match.notes.map(({ what }) => what)).toEqual([
    'This takes the total billed to 200.00 against an order of 100.00.',
  ])
  expect(listPurchaseOrders(db)).toMatchObject([{ ordered: 10_000, bill_count: 2 }])
})

test('a bill at another price, or for more than was ordered, says so line by line', () => {
  const lines = [{ poLineId: 1, amount: 5000 }, { description: 'Freight', amount: 6000 }, { amount: 1 }]
  const { notes, agrees } = matchToOrder(db, order(), lines)
  expect([agrees, notes.map(({ kind, what }) => [kind, what])]).toEqual([
    false,
    [
      ['price', '"Timber" was ordered at 100.00 and billed at 50.00, less by 50.00.'],
      ['unordered', '"Freight" was not on the order.'],
      ['unordered', 'this line was not on the order.'],
      ['total', 'This takes the total billed to 110.01 against an order of 100.00.'],
    ],
  ])
})

test('each bill of an order that arrives in parts is for what came and is not billed yet', () => {
  const id = order()
  const unbilled = () => getPurchaseOrder(db, id)?.lines[0]?.unbilled_milli
  const named = (through = '2026-03-31') =>
    closeChecklist(db, { through })
      .findings.filter(({ key }) => key === 'unbilled_deliveries')
      .flatMap(({ items }) => items.map(({ what }) => what))
  expect(unbilled()).toBe(10_000)
  receive(id, 4000)
  expect([unbilled(), named(), named('2026-03-01')]).toEqual([4000, ['Timber, PO1001 to Ben'], []])
  createItem(db, { code: 'TIMBER', name: 'Timber', unitPrice: 1500, revenueAccountCode: '4000' })
  trackItem(db, { itemCode: 'TIMBER' })
  const part = (qty: number, amount: number) => [{ poLineId: id, itemCode: 'TIMBER', qty, amount }]
  expect(bill(id, { lines: part(4000, 4000) }).match.agrees).toBe(true)
  expect([unbilled(), named()]).toEqual([6000, []])
  receive(id, 5000)
  expect(unbilled()).toBe(5000)

  const { billId, match } = bill(id, { lines: part(5000, 5200) })
  expect(match.notes.map(({ what }) => what)).toEqual([
    '"Timber" was ordered at 50.00 and billed at 52.00, more by 2.00.',
  ])
  expect(unbilled()).toBe(1000)
  voidBill(db, billId)
  expect([unbilled(), named().length]).toEqual([5000, 1])
  bill(id, { lines: [{ poLineId: id, amount: 6000 }] })
  expect([unbilled(), named()]).toEqual([0, []])
})

test('a bill that cannot be entered leaves no bill and no link to the order', () => {
  const id = order()
  expect(() => bill(id, { lines: [{ poLineId: 1, amount: 0 }] })).toThrow('at least one line with an amount on it')
  setLockDate(db, date)
  expect(() => bill(id, { enter: true })).toThrow('closed through')
  expect([listBills(db), getPurchaseOrder(db, id)?.bills]).toEqual([[], []])
})

test('an order that was billed is closed in place of cancelled; a cancelled one takes nothing more', () => {
  const id = order()
  const { billId } = bill(id)
  expect(() => cancelPurchaseOrder(db, { poId: id, reason: 'Too dear' })).toThrow(
    'PO1001 has already been billed. Close it instead, which keeps the record.',
  )
  voidBill(db, billId)
  cancelPurchaseOrder(db, { poId: id, reason: 'Too dear' })
  for (const step of [() => sendPurchaseOrder(db, { poId: id }), () => receive(id, 1000), () => bill(id)]) {
    expect(step).toThrow('PO1001 was cancelled.')
  }
  const other = order()
  const ids = (open?: boolean) => listPurchaseOrders(db, { open }).map((listed) => listed.id)
  expect([ids(true), ids(false), ids()]).toEqual([[other], [id], [other, id]])
  closePurchaseOrder(db, { poId: id, reason: 'Settled otherwise' })
})
