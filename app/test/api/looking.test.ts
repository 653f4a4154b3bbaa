/** People who only look at a company must not change it, however little it has. */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { createApi } from '../../src/api'
import { OPERATIONS, onlyReads } from '../../src/core/access/operations'
import { accountByCode, createAccount } from '../../src/core/ledger/accounts'
import { type Books, change, insert, value } from '../../src/core/ledger/books'
import { accountFor } from '../../src/core/ledger/own-accounts'
import { USUAL } from '../../src/core/ledger/seed-coa'
import { hostWith } from '../host'

test('in a company without the accounts that the program posts to, nothing that only reads makes one', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'looking-'))
  const api = createApi(hostWith({ fetch: async () => new Response('{}'), homeDir: folder }))
  await api.openCompanyFolder(folder)
  const db = api.db as Books
  change(db, 'UPDATE accounts SET archived_at = 1')
  for (const code of Object.values(USUAL)) insert(db, 'usual_accounts', { code, account_id: null })
  const count = () => value(db, 'SELECT COUNT(*) FROM accounts')
  const before = count()

  const asked = { id: 1, year: 2026, from: '2026-01-01', to: '2026-12-31', asOf: '2026-12-31', date: '2026-12-31' }
  const made: string[] = []
  for (const name of OPERATIONS.keys()) {
    if (!onlyReads(name) || name === 'deposits:account') continue
    for (const payload of [{}, asked]) await api.call(name, payload).catch(() => null)
    if (count() !== before) made.push(name)
  }
  expect(made).toEqual([])

  const next = await api.call('checks:next')
  expect(next).toMatchObject({ bankCode: '1000', bankName: 'Cash in Bank' })
  expect(await api.call('close:yearStatus', { year: 2026 })).toMatchObject({ retained: { code: '3900' } })
  // An account that a person adds under the name is the one, whatever its number.
  createAccount(db, { code: '1234', name: 'cash in bank', type: 'asset' })
  expect(await api.call('checks:next')).toMatchObject({ bankCode: '1234' })
  expect([accountFor(db, 'bank').code, accountFor(db, 'retainedEarnings').code]).toEqual(['1234', '3900'])
  expect(accountByCode(db, '3900')).toMatchObject({ name: 'Retained Earnings', type: 'equity' })
  api.closeCompany()
  rmSync(folder, { recursive: true })
})
