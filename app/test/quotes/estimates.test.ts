import { beforeEach, expect, test } from 'vitest'
import { createCustomer } from '../../src/core/customers/customers'
import { type Books, change, getMeta, value } from '../../src/core/ledger/books'
import { setLockDate } from '../../src/core/ledger/open-period'
import {
  decideEstimate,
  deleteEstimate,
  reopenEstimate,
  reviseEstimate,
  sendEstimate,
} from '../../src/core/quotes/estimate-decisions'
import { convertEstimate } from '../../src/core/quotes/estimate-invoicing'
import { createEstimate, type NewEstimate, updateEstimate } from '../../src/core/quotes/estimate-writing'
import { estimateSummary, estimateTotals, getEstimate, listEstimates } from '../../src/core/quotes/estimates'
import { billProgress } from '../../src/core/quotes/progress'
import { voidInvoice } from '../../src/core/sales/invoice-issuing'
import { nextInvoiceNumber } from '../../src/core/sales/invoice-writing'
import { getInvoice } from '../../src/core/sales/invoices'
import { createItem } from '../../src/core/sales/items'
import { newBooks, work } from '../books'

let db: Books
let customerId: number

beforeEach(() => {
  db = newBooks()
  customerId = createCustomer(db, { name: 'Ann' })
  createItem(db, { code: 'HOUR', name: 'An hour', unitPrice: 333, revenueAccountCode: '4100', taxable: false })
})

const quote = (more: Partial<NewEstimate> = {}) =>
  createEstimate(db, { customerId, estimateDate: '2026-01-25', lines: [work(10_000)], ...more })
const sent = (more?: Partial<NewEstimate>) => {
  const estimateId = quote(more)
  sendEstimate(db, { estimateId, on: '2026-01-26' })
  return estimateId
}
const seen = (id: number, day?: string) => {
  const found = getEstimate(db, id, day)
  if (!found) throw new Error('The quote is gone.')
  return found
}

test.each([
  [{ estimateDate: '25/1/26' }, 'The estimate date must be YYYY-MM-DD'],
  [{ estimateDate: '2026-02-30', validDays: 3 }, 'The estimate date must be YYYY-MM-DD'],
  [{ lines: [] }, 'An estimate needs at least one line'],
  [{ taxRateBp: -1 }, 'The tax rate must be whole basis points'],
  [{ customerId: 9 }, 'No customer 9'],
  [{ validDays: 0 }, 'Valid-for has to be a whole number of days'],
  [{ validDays: 4_915_551_234_567 }, 'Valid-for has to be a whole number of days'],
  [{ validUntil: 'soon' }, 'The valid-until date must be YYYY-MM-DD'],
  [{ validUntil: '2026-01-24' }, 'An estimate cannot expire before it is written'],
  [{ lines: [work(1), { itemCode: 'HOUR', description: ' ' }] }, 'Line 2: needs a description'],
])('a quote with %j is refused, and takes no number', (wrong, sentence) => {
  expect(() => quote(wrong)).toThrow(sentence)
  expect(seen(quote()).number).toBe('Q1001')
  expect(getMeta(db, 'estimate_next')).toBe('1002')
})

test.each([
  [{ validDays: 30 }, '2026-02-24'],
  [{ validUntil: '2026-01-25', validDays: -1 }, '2026-01-25'],
  [{}, null],
])('a quote written on 25 January with %j holds until %s', (given, until) =>
  expect(seen(quote(given)).valid_until).toBe(until),
)

test('only a sent quote expires, on the day after its last', () => {
  const id = sent({ validUntil: '2026-03-31' })
  expect(seen(id, '2026-03-31').derivedStatus).toBe('sent')
  expect(seen(id, '2026-04-01').derivedStatus).toBe('expired')
  const numbers = (status: 'sent' | 'expired') => listEstimates(db, { status, today: '2026-04-01' }).map((e) => e.id)
  expect([numbers('sent'), numbers('expired')]).toEqual([[], [id]])
  decideEstimate(db, { estimateId: id, outcome: 'accepted' })
  expect(seen(id, '2026-04-01').derivedStatus).toBe('accepted')
})

test('tax is rounded once, on what is taxed', () => {
  const id = quote({ taxRateBp: 1000, lines: [work(4), work(4), { itemCode: 'HOUR' }] })
  expect(estimateTotals(db, id)).toEqual({ subtotal: 341, taxableBase: 8, exemptBase: 333, tax: 1, total: 342 })
  expect(listEstimates(db)[0]?.totals).toEqual(seen(id).totals)
})

test('a barcode scanned into the tax rate leaves the figures whole', () => {
  const id = quote({ taxRateBp: 1e15 })
  expect(estimateSummary(db).total).toEqual({ count: 1, value: estimateTotals(db, id).total })
})

test('a draft keeps what a correction does not name', () => {
  const id = quote({ validDays: 30, memo: 'Haul away', terms: 'Half now' })
  const [line] = seen(id).lines
  change(db, "UPDATE estimates SET pdf_path = 'a.pdf'")
  updateEstimate(db, { id, patch: { memo: null, validDays: 90 } })
  expect(seen(id)).toMatchObject({ memo: '', terms: 'Half now', valid_until: '2026-02-24', pdf_path: 'a.pdf' })
  expect(seen(id).lines).toEqual([line])
  expect(() => updateEstimate(db, { id, patch: { estimateDate: '2026-02-25' } })).toThrow('cannot expire before')
  expect(() => updateEstimate(db, { id, patch: { lines: [] } })).toThrow('An estimate needs at least one line')

  updateEstimate(db, { id, patch: { validUntil: null, validDays: 90, lines: [{ itemCode: 'HOUR' }] } })
  expect(seen(id)).toMatchObject({ valid_until: '2026-04-25', pdf_path: null, totals: { total: 333 } })
  expect(seen(id).lines).toMatchObject([{ description: 'An hour', item_id: 1 }])
})

test('a quote is sent, refused, taken up again and revised under its own number', () => {
  const estimateId = sent()
  expect(() => updateEstimate(db, { id: estimateId })).toThrow(
    'Q1001 is already with the customer, so it cannot be edited. Reopen it first if it needs to change.',
  )
  expect(() => decideEstimate(db, { estimateId, outcome: 'declined', reason: ' ' })).toThrow('Say why it was turned')
  decideEstimate(db, { estimateId, outcome: 'declined', on: '2026-02-01', reason: ' Too dear ' })
  expect(seen(estimateId)).toMatchObject({ status: 'declined', decided_at: '2026-02-01', decline_reason: 'Too dear' })
  expect(() => updateEstimate(db, { id: estimateId })).toThrow('Q1001 is declined, so it cannot be edited.')
  expect(() => convertEstimate(db, { estimateId })).toThrow('Q1001 was turned down. Reopen it first')
  reopenEstimate(db, { estimateId })
  expect(seen(estimateId)).toMatchObject({
    status: 'sent',
    sent_at: '2026-01-26',
    decided_at: null,
    decline_reason: '',
  })
  reviseEstimate(db, { estimateId })
  expect(seen(estimateId)).toMatchObject({ status: 'draft', number: 'Q1001', sent_at: null })
  deleteEstimate(db, { estimateId })
  expect(getEstimate(db, estimateId)).toBeNull()
  expect(value(db, 'SELECT COUNT(*) FROM estimate_lines')).toBe(0)
})

test('a quote becomes one invoice, at the prices that were quoted', () => {
  const lines = [{ ...work(333), qty: 2500 }, { itemCode: 'HOUR' }]
  const estimateId = sent({ lines, taxRateBp: 825, memo: 'As agreed', validUntil: '2026-01-31' })
  change(db, 'UPDATE items SET unit_price_cents = 999')
  setLockDate(db, '2026-02-28')
  const conversion = { estimateId, issueDate: '2026-02-28', issue: true }
  expect(() => convertEstimate(db, conversion)).toThrow('The books are closed through 2026-02-28.')
  expect([seen(estimateId).status, nextInvoiceNumber(db)]).toEqual(['sent', '1001'])

  const invoice = getInvoice(db, convertEstimate(db, { ...conversion, issueDate: '2026-03-01' }))
  expect(invoice).toMatchObject({ status: 'issued', memo: 'As agreed\n\nFrom estimate Q1001.' })
  expect(invoice?.lines.map(({ item_id, amount_cents }) => [item_id, amount_cents])).toEqual([
    [null, 833],
    [null, 333],
  ])
  expect(invoice?.totals).toMatchObject({ subtotal: 1166, tax: 69, total: seen(estimateId).totals.total })
  expect(seen(estimateId)).toMatchObject({
    invoice_number: '1001',
    converted_at: '2026-03-01',
    decided_at: '2026-03-01',
  })
  for (const [again, sentence] of [
    [convertEstimate, 'Q1001 has already become invoice 1'],
    [sendEstimate, 'Q1001 has already become invoice 1'],
    [reopenEstimate, 'Q1001 became invoice 1. Void that invoice rather than reopening the quote.'],
    [reviseEstimate, 'Q1001 became invoice 1. Void that invoice rather than revising the quote.'],
    [deleteEstimate, 'Q1001 became an invoice and is part of the record now'],
  ] as const) {
    expect(() => again(db, { estimateId })).toThrow(sentence)
  }
})

test('once its invoice is voided, a quote can be taken up again, and become another one', () => {
  const estimateId = sent()
  for (const takeBack of [reopenEstimate, reviseEstimate]) {
    voidInvoice(db, convertEstimate(db, { estimateId }))
    expect(() => convertEstimate(db, { estimateId })).toThrow('Q1001 has already become invoice')
    takeBack(db, { estimateId })
    expect(seen(estimateId)).toMatchObject({ invoice_number: null, converted_at: null, decided_at: null })
  }
  convertEstimate(db, { estimateId })
  expect(seen(estimateId)).toMatchObject({ status: 'converted', invoice_number: '1003' })
})

test('a quote that was billed in stages can neither be converted whole nor thrown away', () => {
  const estimateId = sent()
  billProgress(db, { estimateId, amount: 4000 })
  expect(() => convertEstimate(db, { estimateId })).toThrow('Q1001 has already been invoiced in stages.')
  expect(() => deleteEstimate(db, { estimateId })).toThrow('Q1001 has already been invoiced in stages.')
  billProgress(db, { estimateId, amount: 6000 })
  for (const step of [convertEstimate, sendEstimate, reopenEstimate, reviseEstimate]) {
    expect(() => step(db, { estimateId })).toThrow('Q1001 has already been invoiced in stages.')
  }
})

test('the figures tell what was won from what nobody answered', () => {
  const undecided = { draft: { count: 1, value: 10_000 }, expired: { count: 1, value: 20_000 }, winRateByCount: null }
  quote()
  sent({ validUntil: '2026-01-31', lines: [work(20_000)] })
  expect(estimateSummary(db)).toMatchObject(undecided)

  const [won, lost, invoiced] = [sent({ taxRateBp: 1000 }), sent({ lines: [work(30_000)] }), sent()]
  decideEstimate(db, { estimateId: won, outcome: 'accepted' })
  decideEstimate(db, { estimateId: lost, outcome: 'declined', reason: 'Price' })
  convertEstimate(db, { estimateId: invoiced })
  sent({ estimateDate: '2027-01-01' })
  expect(estimateSummary(db, { to: '2026-12-31' })).toMatchObject({
    won: { count: 2, value: 21_000 },
    lost: { count: 1, value: 30_000 },
    outstanding: { count: 0, value: 0 },
    winRateByCount: 67,
    winRateByValue: 41,
    total: { count: 5, value: 81_000 },
  })
})
