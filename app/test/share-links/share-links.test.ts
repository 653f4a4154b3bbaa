import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { type Api, createApi } from '../../src/api'
import { type Books, change, rows } from '../../src/core/ledger/books'
import type { createShare, ListedShare } from '../../src/core/share-links/share-links'
import { work } from '../books'
import { hostWith, SECRETS } from '../host'
import { openLoopback, Refused } from '../loopback'
import { SERVICE } from '../makers-service'

type Made = Awaited<ReturnType<typeof createShare>>

const CREATE = 'POST /api/share/create'
const REVOKE = 'POST /api/share/revoke'

let folder: string
let api: Api
let db: Books
let service: Awaited<ReturnType<typeof openLoopback>>
/** The service's answer when a share is created. */
let place: () => unknown

beforeEach(async () => {
  place = () => ({ id: `share-${service.asked.length}` })
  service = await openLoopback(SERVICE, { [CREATE]: () => place(), [REVOKE]: () => ({}) })
  folder = mkdtempSync(join(tmpdir(), 'shares-'))
  api = createApi(hostWith({ secrets: SECRETS, fetch: service.fetch, chooseFolder: async () => folder }))
  await api.call('company:new')
  db = api.db as Books
  await api.call('company:rename', { name: 'Harbour Bakery' })
  await api.call('customers:create', { name: 'Ola Nordmann', email: 'ola@example.com', phone: '555 0100' })
  await api.call('invoices:create', { customerId: 1, issueDate: '2026-01-05', lines: [work(45_000)], issue: true })
  await api.call('vendors:create', { name: 'Mill', email: 'mill@example.com' })
  const lines = [{ accountCode: '5000', amount: 9_000 }]
  await api.call('bills:create', { vendorId: 1, billDate: '2026-01-07', reference: 'M-7', lines })
  await api.call('bills:enter', { id: 1 })
  await api.call('cloud:settings', { endpoint: SERVICE })
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  service.close()
  api.closeCompany()
  rmSync(folder, { recursive: true })
})

const share = (more = {}) => api.call('share:create', { asOf: '2026-03-31', ...more }) as Promise<Made>
const listed = () => api.call('share:list') as Promise<ListedShare[]>

/** Decrypts the reports as the link's page does, with a browser's own functions. The key is in the link. */
async function openShare(envelope: Uint8Array, url: string) {
  const key = Buffer.from(url.slice(url.indexOf('#') + 1), 'base64url')
  const magic = new TextEncoder().encode('VXSHARE1')
  const opener = await crypto.subtle.importKey('raw', key, 'AES-GCM', false, ['decrypt'])
  const sealing = { name: 'AES-GCM', iv: envelope.slice(8, 20), additionalData: magic }
  return JSON.parse(new TextDecoder().decode(await crypto.subtle.decrypt(sealing, opener, envelope.slice(20))))
}

test('whoever has the link reads the reports, and the service that carries them cannot', async () => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-04-02T23:00:00Z') })
  const made = await share({ note: 'n'.repeat(500), passcode: ' open sesame ', days: 30 })
  expect(made).toMatchObject({ id: 'share-1', expires: '2026-05-02', asOf: '2026-03-31', locked: true })
  const [{ bytes, ...request } = { bytes: Buffer.alloc(0), headers: {} }] = service.asked
  expect(request.headers).toMatchObject({
    'content-type': 'application/octet-stream',
    'x-vx-expires': '2026-05-02',
    'x-vx-passcode': 'open sesame',
  })
  const [address, key] = made.url.split('#')
  expect([address, key]).toEqual(['https://orvaneviziv.example/s/share-1', expect.stringMatching(/^[\w-]{43}$/)])
  expect(JSON.stringify(request) + bytes.toString('latin1')).not.toContain(key)

  const snapshot = await openShare(bytes, made.url)
  expect(snapshot).toMatchObject({
    format: 1,
    company: 'Harbour Bakery',
    asOf: '2026-03-31',
    from: '2026-01-01',
    note: 'n'.repeat(400),
    balanced: true,
    reports: {
      incomeStatement: { netIncome: 36_000 },
      balanceSheet: { totalAssets: 45_000 },
      receivable: {
        total: 45_000,
        rows: [
          {
            name: 'Ola Nordmann',
            number: '1001',
            date: '2026-01-05',
            due: '2026-02-04',
            balance: 45_000,
            daysLate: 55,
            bucket: '31-60',
          },
        ],
      },
      payable: { rows: [{ name: 'Mill', number: 'M-7', date: '2026-01-07' }] },
    },
  })
  const text = JSON.stringify(snapshot)
  expect(text).not.toMatch(/example\.com|555 0100|"\w*id":/i)
  expect(bytes.length).toBe(Buffer.byteLength(text) + 36)
  for (const at of [10, 25, bytes.length - 1]) {
    const changed = Uint8Array.from(bytes)
    changed[at] = (changed[at] ?? 0) ^ 1
    await expect(openShare(changed, made.url)).rejects.toThrow()
  }
  expect(await api.call('share:preview', { asOf: '2026-03-31' })).toMatchObject({
    receivable: 45_000,
    payable: 9_000,
    netIncome: 36_000,
    balanced: true,
    accounts: 4,
  })
})

test('a link can be copied again until it expires or is taken down, and is forgotten long after', async () => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-03-01T12:00:00Z') })
  const urls = [(await share()).url, (await share({ days: 365 })).url]
  change(db, "UPDATE shares SET created_at = '2026-03-01 12:00:00'")
  expect((await listed()).map(({ url, state }) => [url, state])).toEqual(urls.toReversed().map((url) => [url, 'live']))
  expect(JSON.stringify(rows(db, 'SELECT * FROM shares'))).not.toContain(urls[0]?.split('#')[1])

  vi.setSystemTime(new Date('2026-03-31T12:00:00Z'))
  expect((await listed()).map(({ state }) => state)).toEqual(['live', 'live'])
  vi.setSystemTime(new Date('2026-04-01T12:00:00Z'))
  expect(await listed()).toMatchObject([{ state: 'live' }, { state: 'expired', url: null }])

  expect(await api.call('share:revoke', { id: 'share-2' })).toEqual({ id: 'share-2', revoked: true })
  expect(service.asked.at(-1)).toMatchObject({ route: REVOKE, query: { id: 'share-2' } })
  expect(await listed()).toMatchObject([{ state: 'revoked', url: null, revokedAt: '2026-04-01 12:00:00' }, {}])
  await expect(api.call('share:revoke', { id: 'nobody' })).rejects.toThrow('No share with that reference.')
  expect(service.asked).toHaveLength(3)

  expect(await api.call('share:forget')).toEqual({ removed: 0 })
  vi.setSystemTime(new Date('2026-07-01T12:00:00Z'))
  expect(await api.call('share:forget')).toEqual({ removed: 2 })
})

test('no link shows another secret of the books, which somebody has put in the place of its key', async () => {
  await share()
  await api.call('mail:password', { password: 'nine lives' })
  change(db, "UPDATE shares SET secret_wrapped = (SELECT value FROM meta WHERE key = 'mail_pass_wrapped')")
  expect(await listed()).toMatchObject([{ state: 'live', url: null }])
})

test('a key that this computer cannot read leaves a link that can still be taken down', async () => {
  const { url } = await share()
  vi.spyOn(SECRETS, 'decrypt').mockImplementation(() => {
    throw new Error('another account')
  })
  expect(await listed()).toMatchObject([{ state: 'live', url: null }])
  vi.spyOn(SECRETS, 'available').mockReturnValue(false)
  const kept = await share()
  expect((await listed()).map((each) => each.url)).toEqual([kept.url, null])
  vi.restoreAllMocks()
  expect((await listed()).map((each) => each.url)).toEqual([kept.url, url])
})

test.each([
  [{ asOf: '2026-3-31' }, 'A share needs an as-of date, as YYYY-MM-DD'],
  [{ from: 'x' }, 'The period start must be YYYY-MM-DD'],
  [{ from: '2026-04-01' }, 'The period cannot start after the as-of date'],
  [{ days: 366 }, 'A share can last between 1 and 365 days.'],
  [{ days: '30' }, 'A share can last between 1 and 365 days.'],
  [{ passcode: 'café' }, 'A passcode can have letters from A to Z'],
  [{ passcode: 'сезам' }, 'A passcode can have letters from A to Z'],
])('nothing is sent for %j', async (more, refusal) => {
  await expect(share(more)).rejects.toThrow(refusal)
  expect(service.asked).toEqual([])
})

test.each<[string, () => unknown, string]>([
  [
    'refuses',
    () => {
      throw new Refused(402, { error: 'Shares are full.' })
    },
    'Shares are full.',
  ],
  ['gives no place', () => ({}), 'The service did not say where it put the share.'],
  ['gives a place elsewhere', () => ({ id: '../login#' }), 'The service did not say where it put the share.'],
])('nothing is kept when the service %s', async (_, answer, refusal) => {
  place = answer
  await expect(share()).rejects.toThrow(refusal)
  expect(await listed()).toEqual([])
})

test('a link that cannot be kept because the company was closed is taken down again', async () => {
  place = () => {
    api.closeCompany()
    return { id: 'lost' }
  }
  await expect(share()).rejects.toThrow('so it was taken down again')
  expect(service.asked).toMatchObject([{ route: CREATE }, { route: REVOKE, query: { id: 'lost' } }])
})

test('the site where links are read can be another, and without a service nothing is asked', async () => {
  expect(await api.call('share:settings', { site: ' https://reports.harbour.example/ ' })).toMatchObject({
    site: 'https://reports.harbour.example',
  })
  expect((await share()).url).toMatch(/^https:\/\/reports\.harbour\.example\/s\/share-1#/)
  await expect(api.call('share:settings', { site: 'http://x' })).rejects.toThrow('has to start with https://')
  expect(await api.call('share:settings', { site: null })).toMatchObject({ site: 'https://orvaneviziv.example' })

  await api.call('cloud:settings', { endpoint: '' })
  expect(await api.call('share:activity')).toEqual({ live: 0, shares: [] })
  await expect(share()).rejects.toThrow('No service address is set, so there is nowhere to put a share.')
  expect(service.asked).toHaveLength(1)
})

test('a link is taken down where it lives, and stays in the list as long as that could not be reached', async () => {
  await share()
  await api.call('cloud:settings', { endpoint: 'https://other.example' })
  service.trouble.set(REVOKE, 'cut')
  await expect(api.call('share:revoke', { id: 'share-1' })).rejects.toThrow('Could not reach the share service')
  expect(await listed()).toMatchObject([{ state: 'live', unreachedAt: expect.any(String) }])

  service.trouble.clear()
  // A link of an older version names no service, and lives at the first.
  change(db, "UPDATE shares SET endpoint = ''")
  await api.call('share:revoke', { id: 'share-1' })
  expect(service.asked.map(({ route }) => route)).toEqual([CREATE, REVOKE, REVOKE])
  expect(await listed()).toMatchObject([{ state: 'revoked', unreachedAt: null }])

  await share().catch(() => {})
  change(db, "UPDATE shares SET endpoint = 'https://planted.example', revoked_at = NULL")
  await expect(api.call('share:revoke', { id: 'share-1' })).rejects.toThrow('was never allowed on this computer')
})
