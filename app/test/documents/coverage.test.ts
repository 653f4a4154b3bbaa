import { beforeEach, expect, test } from 'vitest'
import { markPaperReceipt } from '../../src/core/documents/attaching'
import { documentCoverage, missingReceipts } from '../../src/core/documents/coverage'
import type { Books } from '../../src/core/ledger/books'
import { correctEntry, postEntry, reverseEntry } from '../../src/core/ledger/journal'
import { newBooks } from '../books'
import { post } from '../ledger/posting'

let db: Books

beforeEach(() => {
  db = newBooks()
})

const chased = (asked = {}) => missingReceipts(db, asked).map(({ memo, amount_cents }) => [memo, amount_cents])

test('what was bought needs a receipt, from the least amount on, and what only moved or came in needs none', () => {
  const date = '2026-03-10'
  const rent = post(db, date, ['6600', '1000'], 7500, { memo: 'Rent' })
  // Its reversal was a mistake, so it counts again.
  reverseEntry(db, reverseEntry(db, rent, { date }), { date })
  const gone = post(db, date, ['6600', '1000'], 90_000, { memo: 'Reversed, brought back and reversed again' })
  reverseEntry(db, reverseEntry(db, reverseEntry(db, gone, { date }), { date }), { date })
  post(db, date, ['6600', '1000'], 7499, { memo: 'Small' })
  post(db, date, ['1500', '2000'], 284_500, { memo: 'Oven', source: 'bill' })
  const lines = [
    { code: '5000', debit: 4000 },
    { code: '6990', debit: 4000 },
    { code: '6990', credit: 500 },
    { code: '1000', credit: 7500 },
  ]
  postEntry(db, { date, memo: 'Two things at once', lines })

  post(db, date, ['1500', '3000'], 90_000, { memo: 'What we began with' })
  post(db, date, ['1200', '4000'], 90_000, { source: 'invoice' })
  post(db, date, ['1100', '4000'], 90_000, { memo: 'Takings by card' })
  post(db, date, ['1100', '1200'], 90_000, { source: 'payment' })
  post(db, date, ['1000', '1100'], 90_000, { source: 'deposit' })
  post(db, date, ['5000', '1300'], 90_000, { source: 'cogs' })
  post(db, date, ['6850', '1510'], 90_000, { source: 'depreciation' })
  post(db, date, ['6450', '1200'], 90_000, { memo: 'Written off by hand' })
  post(db, date, ['6850', '1510'], 90_000, { memo: 'Depreciated by hand' })
  post(db, date, ['6300', '1400'], 90_000, { memo: 'Insurance of this month, paid ahead' })
  const before = [
    { code: '1500', debit: 240_000 },
    { code: '3000', debit: 360_000 },
    { code: '2700', credit: 600_000 },
  ]
  postEntry(db, { date, memo: 'What we had and owed', lines: before })
  const closing = post(db, date, ['3900', '6600'], 90_000, { source: 'year_end' })
  reverseEntry(db, closing, { date })

  expect(chased()).toEqual([
    ['Oven', 284_500],
    ['Two things at once', 8000],
    ['Rent', 7500],
  ])
  expect(chased({ thresholdCents: 1, limit: 1 })).toEqual([['Oven', 284_500]])
  expect(chased({ thresholdCents: 1 })).toHaveLength(4)
  expect(documentCoverage(db)).toEqual({ total: 3, documented: 0, missing: 3, missingCents: 300_000, percent: 0 })
})

test('a receipt is asked for once, and stays with what its entry is corrected to', () => {
  const lines = (cents: number) => [
    { code: '6600', debit: cents },
    { code: '1000', credit: cents },
  ]
  const date = '2026-03-12'
  const wrong = post(db, '2026-03-10', ['6600', '1000'], 90_000, { memo: 'Rent' })
  const { replacementId } = correctEntry(db, wrong, { date, lines: lines(95_000) })
  expect(chased()).toEqual([['Rent', 95_000]])
  markPaperReceipt(db, { targetType: 'entry', targetId: replacementId })
  correctEntry(db, replacementId, { date, lines: lines(92_000) })
  expect(chased()).toEqual([])
  expect(documentCoverage(db)).toEqual({ total: 1, documented: 1, missing: 0, missingCents: 0, percent: 100 })
})

test('a period counts its own entries, also those that were posted late', () => {
  expect(documentCoverage(db)).toEqual({ total: 0, documented: 0, missing: 0, missingCents: 0, percent: 100 })
  for (const date of ['2026-01-31', '2026-02-01', '2026-02-28', '2026-03-01', '2026-02-14']) {
    post(db, date, ['6600', '1000'], 9000, { memo: date })
  }
  markPaperReceipt(db, { targetType: 'entry', targetId: 2 })
  const february = { from: '2026-02-01', to: '2026-02-28' }
  expect(chased(february)).toEqual([
    ['2026-02-28', 9000],
    ['2026-02-14', 9000],
  ])
  expect(documentCoverage(db, february)).toEqual({
    total: 3,
    documented: 1,
    missing: 2,
    missingCents: 18_000,
    percent: 33,
  })
  expect(documentCoverage(db, { to: '2026-01-31' })).toMatchObject({ total: 1, missing: 1 })
  expect(documentCoverage(db, { from: '2026-04-01' })).toMatchObject({ total: 0, percent: 100 })
})
