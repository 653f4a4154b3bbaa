import { expect, test } from 'vitest'
import { accountByCode, archiveAccount, createAccount, listAccounts } from '../../src/core/ledger/accounts'
import { postEntry } from '../../src/core/ledger/journal'
import { newBooks } from '../books'

test('an account is made with its number and name trimmed, under a parent of its own type', () => {
  const db = newBooks()
  const parentId = accountByCode(db, 1500)?.id
  const id = createAccount(db, { code: ' 1550 ', name: ' Vans ', type: 'asset', parentId })
  expect(accountByCode(db, '1550')).toMatchObject({ id, name: 'Vans', cash_like: 0, parent_id: parentId })
})

test.each([
  [{ type: 'income', code: '', name: '' }, 'Unknown account type: income'],
  [{ type: 'constructor', code: '1', name: 'x' }, 'Unknown account type: constructor'],
  [{ type: 'asset', code: ' ', name: 'x' }, 'An account needs a number'],
  [{ type: 'asset', code: '1', name: ' ' }, 'An account needs a name'],
  [{ type: 'asset', code: '1', name: 'x', parentId: 999 }, 'No parent account 999'],
  [{ type: 'revenue', code: '1', name: 'x', parentId: 1 }, 'A revenue account cannot sit under a asset account'],
  [{ type: 'asset', code: '1000', name: 'x' }, 'UNIQUE constraint failed: accounts.code'],
])('%o is refused', (account, sentence) => {
  expect(() => createAccount(newBooks(), account as Parameters<typeof createAccount>[1])).toThrow(sentence)
})

test('an account with history is archived, one without is deleted, one that others stand on stays', () => {
  const db = newBooks()
  postEntry(db, {
    date: '2026-05-01',
    lines: [
      { code: 6950, debit: 100 },
      { code: 1000, credit: 100 },
    ],
  })
  const idOf = (code: string) => accountByCode(db, code)?.id ?? 0
  expect(archiveAccount(db, idOf('6950'))).toMatchObject({ archived: true, deleted: false })
  expect(archiveAccount(db, idOf('6990'))).toEqual({ archived: false, deleted: true })
  createAccount(db, { code: '1551', name: 'Vans', type: 'asset', parentId: idOf('1500') })
  expect(() => archiveAccount(db, idOf('1500'))).toThrow('FOREIGN KEY')

  const codes = (options?: { includeArchived: boolean }) => listAccounts(db, options).map(({ code }) => code)
  expect(codes()).not.toContain('6950')
  expect(codes({ includeArchived: true })).toContain('6950')
  expect(codes()).toContain('1500')
})
