import { expect, test } from 'vitest'
import { getMeta, setMeta, transact, value } from '../../src/core/ledger/books'
import { openCompany } from '../../src/core/ledger/company-file'
import { getLockDate, setLockDate, unlockThrough } from '../../src/core/ledger/open-period'

test('a failure that nobody catches undoes the outermost work', () => {
  const db = openCompany(':memory:')
  const work = () =>
    transact(db, () => {
      setMeta(db, 'outer', 1)
      transact(db, () => {
        setMeta(db, 'inner', 1)
        throw new Error('no')
      })
    })
  expect(work).toThrow('no')
  expect(value(db, 'SELECT COUNT(*) FROM meta')).toBe(0)
  expect(db.inTransaction).toBe(false)
})

test('a caught failure leaves the rest of the transaction standing', () => {
  const db = openCompany(':memory:')
  const answer = transact(db, () => {
    try {
      transact(db, () => {
        setMeta(db, 'inner', 1)
        throw new Error('no')
      })
    } catch {}
    setMeta(db, 'outer', 2)
    return 'kept'
  })
  expect(answer).toBe('kept')
  expect([getMeta(db, 'inner'), getMeta(db, 'outer')]).toEqual(['1', '2'])
})

test('work that would wait is refused and undone', () => {
  const db = openCompany(':memory:')
  expect(() => transact(db, async () => setMeta(db, 'early', 1))).toThrow('cannot wait')
  expect(getMeta(db, 'early')).toBeNull()
})

test('the lock date moves forward freely and back only on purpose', () => {
  const db = openCompany(':memory:')
  setLockDate(db, '2026-03-31')
  expect(() => setLockDate(db, '2026-02-28')).toThrow(
    'The books are closed through 2026-03-31. Re-opening an earlier period is a deliberate act: use unlockThrough().',
  )
  setLockDate(db, '2026-03-31')
  unlockThrough(db, '2026-01-31')
  expect(getLockDate(db)).toBe('2026-01-31')
  for (const move of [setLockDate, unlockThrough]) {
    expect(() => move(db, '2026-3-31')).toThrow('Lock date must be YYYY-MM-DD')
    expect(() => move(db, undefined as unknown as string)).toThrow('Lock date must be YYYY-MM-DD')
  }
  unlockThrough(db, null)
  expect(getLockDate(db)).toBeNull()
})
