/** Money that pays what the books owe already, comes before its bill, or goes back: it is asked about before it counts as a cost or an income. */
import { beforeEach, expect, test } from 'vitest'
import { doubtsAbout } from '../../src/core/banking/doubts/doubts'
import { commitImport } from '../../src/core/banking/files/importing'
import { accountByCode } from '../../src/core/ledger/accounts'
import type { Books } from '../../src/core/ledger/books'
import { reverseEntry } from '../../src/core/ledger/journal'
import { accountFor } from '../../src/core/ledger/own-accounts'
import { createVendor } from '../../src/core/purchasing/vendors'
import { newBooks } from '../books'
import { post } from '../ledger/posting'

let db: Books

beforeEach(() => {
  db = newBooks()
  post(db, '2026-10-20', ['6400', '2100'], 30_000)
  post(db, '2026-10-28', ['6950', '2100'], 7243)
  post(db, '2026-11-09', ['6950', '2100'], 1200)
  post(db, '2026-10-30', ['6810', '2300'], 26_522)
  accountFor(db, 'cardClearing')
  post(db, '2026-10-31', ['6100', '1150'], 9146, { memo: 'Fee for October' })
  post(db, '2026-10-30', ['1150', '4000'], 90_000)
})

const CARD = 'On 2026-10-28, you owed just 372.43 on 2100 Credit Card Payable.'

test.each<[description: string, cents: number, code: string, asked: string | null]>([
  // The company's month ends on some day, and its next purchases are there by then.
  ['CHASE CREDIT CRD AUTOPAY', -37_243, '6400', CARD],
  ['CHASE CREDIT CRD AUTOPAY', -37_243, '3100', CARD],
  ['CHASE CREDIT CRD AUTOPAY', -37_243, '2100', null],
  ['PET SUPPLIES', -37_244, '6400', null],
  ['USATAXPYMT IRS', -53_044, '2300', 'Your books have owed only 265.22 of this tax.'],
  ['KELLER BAU ADVANCE ROOF', -200_000, '6700', 'choose 1400 Prepaid Expenses instead'],
  ['ADVANCE AUTO PARTS 4411', -4810, '6700', null],
  ['E HOLM DEPOSIT BACK LESS REPAIR', -111_500, '4000', 'choose the account on which you hold that'],
  ['DEPOSIT FEE', -500, '6100', null],
  [
    'TRF BECKER FLAT 1',
    78_000,
    '6600',
    'If this is no refund, but what others pay you, it is income: choose 4000 Sales',
  ],
  ['OFFICE DEPOT REFUND', 29_900, '6400', null],
  [
    'SUMUP FEES STMT 1026',
    -9146,
    '6100',
    '“Fee for October” of 2026-10-31 has counted just this. If it is that, choose 1150',
  ],
  ['SUMUP CHARGEBACK CB00918', -10_000, '1150', 'it was no sale: choose 4000 Sales'],
])('%s of %i, posted to %s', (description, amount, categoryCode, asked) => {
  const accountId = accountByCode(db, '1000')?.id ?? 0
  const rows = [{ date: '2026-11-12', description, amount, reference: '' }]
  commitImport(db, { accountId, rows, sourceName: 'november.csv', fileSha: 'f0' })
  const doubts = doubtsAbout(db, { rowId: 1, categoryCode })
  expect(doubts).toEqual(asked ? [expect.stringContaining(asked)] : [])
})

test('what was paid since is owed no longer, and nor is what was due', () => {
  post(db, '2026-11-10', ['2100', '1000'], 37_243)
  // As much again is owed by now.
  post(db, '2026-11-12', ['6400', '2100'], 51_200)
  post(db, '2026-11-05', ['1150', '1000'], 9146)
  const accountId = accountByCode(db, '1000')?.id ?? 0
  const rows = [-37_243, -9146].map((amount) => ({ date: '2026-11-30', description: 'PETS', amount, reference: '' }))
  commitImport(db, { accountId, rows, sourceName: 'november.csv', fileSha: 'f0' })
  expect(doubtsAbout(db, { rowId: 1, categoryCode: '6400' })).toEqual([])
  expect(doubtsAbout(db, { rowId: 2, categoryCode: '6100' })).toEqual([])
})

test('a payment that was taken back leaves the debt open, and a vendor without a bill may have been paid ahead', () => {
  createVendor(db, { name: 'Chase Credit' })
  reverseEntry(db, post(db, '2026-11-10', ['2100', '1000'], 37_243), { date: '2026-11-10' })
  post(db, '2026-11-11', ['2100', '6400'], 1000)
  const accountId = accountByCode(db, '1000')?.id ?? 0
  const told = (amount: number) => ({ date: '2026-11-12', description: 'CHASE CREDIT', amount, reference: '' })
  commitImport(db, { accountId, rows: [told(-37_243), told(-8117)], sourceName: 'november.csv', fileSha: 'f0' })
  const asked = [1, 2].map((rowId) => doubtsAbout(db, { rowId, categoryCode: '6400' }))
  expect(asked).toEqual([
    [expect.stringContaining(CARD)],
    [expect.stringContaining('No bill of Chase Credit is open.')],
  ])
})
