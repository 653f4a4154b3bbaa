import { beforeEach, expect, test } from 'vitest'
import { addDays, today } from '../../src/core/dates'
import { accountByCode } from '../../src/core/ledger/accounts'
import { type Books, change } from '../../src/core/ledger/books'
import { correctEntry, reverseEntry } from '../../src/core/ledger/journal'
import { setLockDate } from '../../src/core/ledger/open-period'
import { checkEntry, type EntryDraft } from '../../src/core/ledger/warnings'
import { newBooks } from '../books'
import { post } from './posting'

let db: Books
beforeEach(() => {
  db = newBooks()
})
const inDays = (days: number): string => addDays(today(), days) ?? ''
const idOf = (code: string): number => accountByCode(db, code)?.id ?? 0
const draft = ([debit, credit]: [string, string], cents: number, rest: EntryDraft = {}): EntryDraft => ({
  date: today(),
  lines: [
    { accountId: idOf(debit), debit: cents },
    { accountId: idOf(credit), credit: cents },
  ],
  ...rest,
})
const keysOf = (typed: EntryDraft) => checkEntry(db, typed).map(({ key }) => key)

test.each([
  [0, []],
  [1, ['future_date low']],
  [31, ['future_date low']],
  [32, ['future_date medium']],
  [-401, ['locked_period high']],
  [-402, ['locked_period high', 'long_ago medium']],
])('a date %i days away draws %j', (days, expected) => {
  setLockDate(db, inDays(-401))
  expect(checkEntry(db, { date: inDays(days) }).map(({ key, severity }) => `${key} ${severity}`)).toEqual(expected)
})

test('what is owed without a document is told apart from an invoice, unless a corrected entry had it already', () => {
  expect(checkEntry(db, draft(['1200', '3000'], 5000))).toMatchObject([
    { key: 'no_document', message: expect.stringContaining('belongs to no invoice') },
  ])
  expect(keysOf(draft(['3000', '2000'], 5000))).toEqual(['no_document'])
  // Nor does an invoice know that it was written off by hand, or a bill that it was paid.
  expect(
    [
      ['6450', '1200'],
      ['2000', '1000'],
    ].map((accounts) => checkEntry(db, draft(accounts as [string, string], 5000))[0]?.message),
  ).toEqual([
    'What comes off 1200 here is taken off no invoice: they all stay owing.',
    'What comes off 2000 here is taken off no bill: they all stay owing.',
  ])
  const [owed, banked] = [post(db, inDays(0), ['1200', '3000'], 4000), post(db, inDays(0), ['1000', '4000'], 5000)]
  expect(keysOf(draft(['1200', '3000'], 5000, { excludeEntryId: owed }))).toEqual([])
  expect(keysOf(draft(['1000', '1200'], 5000, { excludeEntryId: banked }))).toEqual(['no_document'])
})

test.each([null, '', '2026-5-1', '2020-02-30'])('%s is no date yet', (date) => {
  setLockDate(db, today())
  expect(checkEntry(db, { date })).toEqual([])
})

test('an opening balance on the wrong side is questioned, and not when it is corrected', () => {
  const [warning] = checkEntry(db, draft(['3000', '1000'], 1_245_000))
  expect(warning).toMatchObject({
    key: 'below_zero',
    message: 'This takes 12450.00 out of 1000 Cash in Bank, which then stands at -12450.00.',
  })
  const wrong = post(db, inDays(0), ['3000', '1000'], 1_245_000)
  expect(keysOf({ ...draft(['1000', '3000'], 1_245_000), excludeEntryId: wrong })).toEqual([])
  post(db, inDays(-10), ['1000', '3000'], 3_000_000)
  expect(keysOf(draft(['3000', '1000'], 5000))).toEqual([])
})

test('the same money near the same date on a shared account is a likely duplicate', () => {
  const before = post(db, inDays(-3), ['6600', '1000'], 80000, { memo: 'Rent' })
  const after = post(db, inDays(3), ['6400', '1000'], 80000)
  // Its reversal was a mistake, so it counts again.
  reverseEntry(db, reverseEntry(db, after))
  post(db, inDays(-4), ['6600', '1000'], 80000)
  post(db, today(), ['6600', '1000'], 80001)
  post(db, today(), ['1500', '2700'], 80000)
  reverseEntry(db, post(db, today(), ['6600', '1000'], 80000))
  correctEntry(db, post(db, today(), ['6600', '1000'], 80000), {
    lines: [
      { code: '6600', debit: 9 },
      { code: '1000', credit: 9 },
    ],
  })
  expect(checkEntry(db, draft(['6600', '1000'], 80000))).toEqual([
    {
      key: 'possible_duplicate',
      severity: 'high',
      message: '2 entries nearby are also 800.00 and touch the same account.',
      detail: `#${before} ${inDays(-3)} Rent · #${after} ${inDays(3)} (no memo)`,
      entryIds: [before, after],
    },
  ])
  expect(checkEntry(db, draft(['6600', '1000'], 80000, { excludeEntryId: after }))).toMatchObject([
    { message: `Entry #${before} on ${inDays(-3)} is also 800.00 and touches the same account.` },
  ])
})

test.each([
  [[1000, 1000, 1000, 1000], 99999, null],
  [[1000, 1000, 1000, 1000, 1000], 5000, null],
  [[1000, 1000, 1000, 1000, 1000], 5001, '5 postings to that account, typically 10.00, and never above 10.00.'],
  [[100, 100, 100, 101, 101, 9000], 9000, null],
  [[100, 100, 100, 101, 101, 9000], 9001, '6 postings to that account, typically 1.01, and never above 90.00.'],
])('after %j, a line of %i draws %s', (amounts, cents, detail) => {
  for (const amount of amounts) post(db, inDays(-30), ['6950', '3000'], amount)
  const warnings = checkEntry(db, draft(['6950', '2700'], cents))
  expect(warnings.map((warning) => warning.detail)).toEqual(
    detail ? [`${detail} Worth checking the decimal point.`] : [],
  )
})

test('only the newest 60 lines of an account say what it usually takes', () => {
  post(db, inDays(-300), ['6950', '3000'], 900000)
  for (let count = 0; count < 60; count++) post(db, inDays(-200), ['6950', '3000'], 1000)
  expect(keysOf(draft(['6950', '2700'], 800000))).toEqual(['unusual_amount'])
})

test('in a long journal, an account is judged by its newest lines all the same', () => {
  change(
    db,
    `WITH RECURSIVE count (n) AS (VALUES (1) UNION ALL SELECT n + 1 FROM count WHERE n < 6000)
     INSERT INTO journal_entries (entry_date) SELECT date('now', '-' || (7000 - n) || ' hours') FROM count`,
  )
  // Travel (6950) is in every entry, with 10.00 in the newest hundred. Telephone (6900) is only in the five oldest.
  for (const [account, where] of [
    ['6950', 'id > 0'],
    ['6900', 'id <= 5'],
  ] as const) {
    change(
      db,
      `INSERT INTO journal_lines (entry_id, dated, account_id, debit_cents)
       SELECT id, entry_date, ?, IIF(id > 5900, 1000, 90000) FROM journal_entries WHERE ${where}`,
      idOf(account),
    )
  }
  expect(keysOf(draft(['6950', '2700'], 5001))).toEqual(['unusual_amount'])
  expect(keysOf(draft(['6900', '2700'], 450000))).toEqual([])
  expect(keysOf(draft(['6900', '2700'], 450001))).toEqual(['unusual_amount'])
})

test('a description that has always gone elsewhere is questioned', () => {
  for (const month of [1, 2, 3, 4]) {
    post(db, inDays(-30 * month), ['6600', '1000'], 80000, { memo: `Office rent ${month}/26` })
  }
  post(db, inDays(-20), ['6400', '1000'], 80000, { memo: 'OFFICE, RENT' })
  expect(checkEntry(db, draft(['6950', '1000'], 70000, { memo: ' Office Rent 5/26 ' }))).toEqual([
    {
      key: 'unusual_coding',
      severity: 'medium',
      message: '"Office Rent 5/26" has gone to 6600 Rent every time before this.',
      detail: '4 earlier entries out of 5 with the same description. This one is going to 6950 Travel and Meals.',
      suggestAccountId: idOf('6600'),
    },
  ])
  expect(keysOf(draft(['6600', '1000'], 70000, { memo: 'Office rent' }))).toEqual([])
  expect(keysOf(draft(['1500', '1000'], 70000, { memo: 'Office rent' }))).toEqual([])
  post(db, inDays(-20), ['6400', '1000'], 80000, { memo: 'Office rent' })
  expect(keysOf(draft(['6950', '1000'], 70000, { memo: 'Office rent' }))).toEqual([])
})

test('lines that are still being typed count for nothing', () => {
  post(db, today(), ['6600', '1000'], 500)
  const lines = [{ accountId: null, debit: 500 }, { accountId: idOf('6600') }, { accountId: idOf('1000'), credit: 500 }]
  expect(checkEntry(db, { date: today(), memo: 'Rent', lines })).toEqual([])
})
