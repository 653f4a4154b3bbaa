import { beforeEach, expect, test } from 'vitest'
import { closeHistory } from '../../src/core/closing/closing'
import { closeOptions } from '../../src/core/closing/month-ends'
import { closeYear, yearEndStatus } from '../../src/core/closing/year-end'
import { archiveAccount } from '../../src/core/ledger/account-archiving'
import { accountByCode } from '../../src/core/ledger/accounts'
import { type Books, change } from '../../src/core/ledger/books'
import { getEntry, postEntry, reverseEntry } from '../../src/core/ledger/journal'
import { getLockDate, unlockThrough } from '../../src/core/ledger/open-period'
import { balanceSheet, trialBalance } from '../../src/core/ledger/reporting/reports'
import { newBooks } from '../books'
import { post } from '../ledger/posting'

let db: Books
beforeEach(() => {
  db = newBooks()
  unlockThrough(db, '2024-12-31')
})

const earn = (cents: number, date = '2025-06-30') => post(db, date, ['1000', '4000'], cents)
const spend = (cents: number, date = '2025-06-30') => post(db, date, ['6600', '1000'], cents)
const posted = (entryId: number) =>
  getEntry(db, entryId)?.lines.map(({ code, debit_cents, credit_cents, memo }) => [
    code,
    debit_cents - credit_cents,
    memo,
  ])

test('rolling a year empties what was earned and spent into equity, also on accounts that are archived by now', () => {
  earn(12_000_000)
  spend(8_000_000)
  earn(700, '2026-01-01')
  archiveAccount(db, accountByCode(db, '6600')?.id ?? 0)
  unlockThrough(db, '2026-01-31')
  const before = yearEndStatus(db, { year: 2025 })
  expect(before).toMatchObject({ revenue: 12_000_000, expenses: 8_000_000, netIncome: 4_000_000, canClose: true })

  const { entryId } = closeYear(db, { year: 2025, note: 'Agreed' })
  expect(getEntry(db, entryId)).toMatchObject({
    entry_date: '2025-12-31',
    source: 'year_end',
    memo: 'Year end 2025: profit of 40000.00 to Retained Earnings: Agreed',
  })
  expect(posted(entryId)).toEqual([
    ['4000', 12_000_000, ''],
    ['6600', -8_000_000, ''],
    ['3900', -4_000_000, '2025 profit'],
  ])
  expect(trialBalance(db, { to: '2025-12-31' }).rows.map(({ code }) => code)).toEqual(['1000', '3900'])
  expect(getLockDate(db)).toBe('2026-01-31')
  expect(closeHistory(db)).toMatchObject([
    { through_date: '2026-01-31', previous_date: '2026-01-31', note: `Year end 2025, entry ${entryId}: Agreed` },
  ])

  const { accounts, blockers } = yearEndStatus(db, { year: 2025 })
  expect(accounts).toEqual(before.accounts)
  expect(blockers).toEqual([{ what: 'already', label: `2025 has already been closed, by entry ${entryId}.` }])
})

test('a year is open again once its closing entry is reversed, until that is reversed in its turn', () => {
  earn(100)
  spend(350)
  unlockThrough(db, '2025-12-31')
  const { entryId, netIncome } = closeYear(db, { year: 2025 })
  expect([netIncome, posted(entryId)?.at(-1)]).toEqual([-250, ['3900', 250, '2025 loss']])
  archiveAccount(db, accountByCode(db, '6600')?.id ?? 0)

  unlockThrough(db, null)
  const reversalId = reverseEntry(db, entryId, { date: '2025-12-31' })
  const standing = () => yearEndStatus(db, { year: 2025 })
  expect(standing()).toMatchObject({ netIncome: -250, closedEntryId: null })
  // The entry to reverse next is the one that stands.
  const restoredId = reverseEntry(db, reversalId, { date: '2025-12-31' })
  expect(standing()).toMatchObject({ netIncome: -250, closedEntryId: restoredId })
})

test('a year that was rolled before its last entry says so, and rolling it again moves only what came since', () => {
  earn(500)
  unlockThrough(db, '2025-12-31')
  const { entryId } = closeYear(db, { year: 2025 })
  const outdated = () => closeOptions(db, '2026-01-10').outdatedYears
  unlockThrough(db, null)
  post(db, '2025-12-31', ['1500', '1000'], 900)
  earn(70, '2026-01-02')
  expect(outdated()).toEqual([])
  spend(100, '2025-12-31')
  expect(outdated()).toEqual([{ year: 2025, closedEntryId: entryId }])

  unlockThrough(db, '2025-12-31')
  const again = closeYear(db, { year: 2025 })
  expect([again.netIncome, posted(again.entryId)]).toEqual([
    400,
    [
      ['6600', -100, ''],
      ['3900', 100, '2025 loss'],
    ],
  ])
  expect(outdated()).toEqual([])
  expect(() => closeYear(db, { year: 2025 })).toThrow('2025 has already been closed')
})

test.each([
  ['', false],
  [', also after the whole profit was posted once more', true],
])('a closing that was reversed in the next year counts once when the year is rolled again%s', (_, isPostedTwice) => {
  const equity = (asOf: string) => {
    const { equityAccounts, netIncome } = balanceSheet(db, { asOf })
    return [equityAccounts.find(({ code }) => code === '3900')?.amount ?? 0, netIncome]
  }
  earn(500)
  earn(70, '2026-03-01')
  unlockThrough(db, '2025-12-31')
  const { entryId } = closeYear(db, { year: 2025 })
  reverseEntry(db, entryId, { date: '2026-01-10' })
  expect(yearEndStatus(db, { year: 2026 }).held).toMatchObject([{ code: '4000', balance: -70 }])
  if (isPostedTwice) {
    // This is what earlier versions did.
    const lines = [
      { code: '4000', debit: 500 },
      { code: '3900', credit: 500 },
    ]
    unlockThrough(db, null)
    postEntry(db, { date: '2025-12-31', lines }, { source: 'year_end' })
    unlockThrough(db, '2025-12-31')
    expect(closeOptions(db, '2026-01-20').outdatedYears).toMatchObject([{ year: 2025 }])
  }
  closeYear(db, { year: 2025 })
  expect([equity('2025-12-31'), equity('2026-03-31')]).toEqual([
    [500, 0],
    [500, 70],
  ])
  expect(closeOptions(db, '2026-01-20').outdatedYears).toEqual([])
  unlockThrough(db, '2026-12-31')
  closeYear(db, { year: 2026 })
  expect(equity('2026-12-31')).toEqual([570, 0])
})

test('a year that broke even is emptied all the same', () => {
  earn(500)
  spend(500)
  unlockThrough(db, '2025-12-31')
  const { entryId } = closeYear(db, { year: 2025 })
  expect(getEntry(db, entryId)?.memo).toBe('Year end 2025: profit of 0.00 to Retained Earnings')
  expect(posted(entryId)).toHaveLength(2)
})

test('a year is not rolled before its months are closed, nor into anything but equity', () => {
  unlockThrough(db, '2025-12-30')
  expect(() => closeYear(db, { year: 2025, retainedCode: 39 })).toThrow(
    "There is no account numbered 39 to put the year's profit into. The books are not closed through 2025-12-31. Close the months first, then roll the year. Nothing was posted to a revenue or expense account in 2025.",
  )
  unlockThrough(db, null)
  earn(100)
  unlockThrough(db, '2025-12-31')
  change(db, "UPDATE accounts SET type = 'liability' WHERE code = '3900'")
  expect(() => closeYear(db, { year: 2025 })).toThrow(
    "3900 Retained Earnings is liability, and a year's profit has to go to equity",
  )
  expect(closeHistory(db)).toEqual([])
  for (const year of [1899, 10_000, 2025.5]) {
    expect(() => yearEndStatus(db, { year })).toThrow('A year, as four digits')
  }
})
