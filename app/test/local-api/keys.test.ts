import { afterEach, expect, test, vi } from 'vitest'
import { change, rows, value } from '../../src/core/ledger/books'
import { apiActivity, logCall, pruneLog, recentCalls } from '../../src/core/local-api/call-log'
import { describeApi } from '../../src/core/local-api/description'
import { createToken, listTokens, type NewToken, revokeToken, verifyToken } from '../../src/core/local-api/keys'
import { availableScopes, type Scope } from '../../src/core/local-api/scopes'
import { newBooks } from '../books'

afterEach(() => void vi.useRealTimers())

const till: NewToken = { name: 'The till', scopes: ['sales.write', 'sales.read', 'sales.read'] }

test('a key is shown once, works until it expires or is revoked, and stays in the list', () => {
  const db = newBooks()
  const issued = createToken(db, { ...till, name: ' The till ', expiresOn: '2026-03-31' })
  expect(issued).toMatchObject({ name: 'The till', scopes: ['sales.read', 'sales.write'], expiresOn: '2026-03-31' })
  expect(issued.token).toMatch(/^vxk_[\w-]{43}$/)
  const kept = JSON.stringify(rows(db, 'SELECT * FROM api_tokens'))
  expect(kept).toContain(issued.token.slice(0, 12))
  expect(kept).not.toContain(issued.token.slice(12))

  const { id, name } = issued
  expect(verifyToken(db, issued.token, '2026-03-31')).toMatchObject({ id, name, isExpired: false })
  expect(verifyToken(db, issued.token, '2026-04-01')).toMatchObject({ id, name, isExpired: true })
  expect(verifyToken(db, `${issued.token}x`)).toBeNull()
  expect(() => createToken(db, till)).toThrow('There is already a live token called The till')
  expect([revokeToken(db, { tokenId: id }), revokeToken(db, { tokenId: id })]).toEqual([true, false])
  expect(verifyToken(db, issued.token, '2026-03-31')).toBeNull()
  createToken(db, till)
  expect(listTokens(db)).toMatchObject([{ id: 2, scopes: ['sales.read', 'sales.write'] }])
  expect(listTokens(db, { includeRevoked: true }).map((token) => token.id)).toEqual([2, 1])
})

test('a key may be given what a role holds, but nothing that rules over people or the company', () => {
  const db = newBooks()
  expect(createToken(db, { name: 'Clerk', role: 'bookkeeper' }).scopes).toEqual([
    ...['banking.read', 'banking.write', 'chart.read', 'chart.write', 'company.read', 'ledger.read', 'ledger.write'],
    ...['period.read', 'purchases.read', 'purchases.write', 'reports.read', 'sales.read', 'sales.write'],
    ...['time.read', 'time.write'],
  ])
  const all = availableScopes().map(({ scope }) => scope)
  expect(createToken(db, { name: 'Owner', role: 'owner' }).scopes).toEqual(all.toSorted())
  expect(all).toHaveLength(20)
})

test.each<[Partial<NewToken>, string]>([
  [{ name: ' ' }, 'A token needs a name.'],
  [{ scopes: [] }, 'A token needs at least one scope.'],
  [{ scopes: null }, 'A token needs at least one scope.'],
  [{ scopes: ['company.manage', 'sales.read', 'x'] as never }, 'Not a scope: company.manage, x.'],
  [{ scopes: null, role: 'constructor' }, 'Not a role: constructor'],
  [{ expiresOn: '' }, 'An expiry date must be YYYY-MM-DD'],
])('a key with %j is refused', (change, refusal) => {
  expect(() => createToken(newBooks(), { ...till, ...change })).toThrow(refusal)
})

test('the log tells what was called, by whom and how it ended, and shrinks when it is asked to', () => {
  const db = newBooks()
  const [first, second] = ['First', 'Second'].map((name) => createToken(db, { name, scopes: ['sales.read'] }).id)
  if (!first || !second) throw new Error()
  logCall(db, { tokenId: first, op: 'invoices:list', ms: 12.6 })
  logCall(db, { tokenId: first, op: 'x'.repeat(5000), error: 'e'.repeat(700), ms: 0 })
  change(db, "UPDATE api_log SET at = datetime('now', '-8 days') WHERE id = 1")

  expect(recentCalls(db)).toMatchObject([
    { token_name: 'First', op: 'x'.repeat(100), ok: 0, error: 'e'.repeat(500) },
    { token_name: 'First', op: 'invoices:list', ok: 1, error: '', ms: 13 },
  ])
  expect(recentCalls(db, { tokenId: second })).toEqual([])
  expect(recentCalls(db, { failuresOnly: true, tokenId: first, limit: 5 })).toHaveLength(1)
  expect(listTokens(db).map(({ calls }) => calls)).toEqual([0, 2])
  expect(apiActivity(db)).toMatchObject({
    days: 7,
    tokens: [
      { name: 'First', calls: 1, failures: 1 },
      { name: 'Second', calls: 0, failures: 0, last_at: null },
    ],
    operations: [{ calls: 1, failures: 1 }],
  })
  expect(apiActivity(db, { days: 9 }).operations).toHaveLength(2)
  expect(pruneLog(db, { keepDays: 7 })).toBe(1)
  expect(value(db, 'SELECT COUNT(*) FROM api_log')).toBe(1)
})

test('the API says what each operation needs, and what no key can do', () => {
  const described = describeApi(['users:signIn', 'invoices:list', 'api:issue', 'customers:list'])
  const needs: [string, Scope | 'company.manage'][] = [
    ['api:issue', 'company.manage'],
    ['customers:list', 'sales.read'],
    ['invoices:list', 'sales.read'],
  ]
  expect(described.operations).toEqual(needs.map(([name, scope]) => ({ name, needs: scope })))
  expect(described.scopes).toContainEqual({ scope: 'sales.read', operations: ['customers:list', 'invoices:list'] })
  expect(described.unavailable).toEqual(['users:signIn'])
})
