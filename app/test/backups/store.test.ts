import { createHash } from 'node:crypto'
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { askedBy } from '../../src/api/outsiders'
import { uploadBackup } from '../../src/core/backups/store'
import type { Books } from '../../src/core/ledger/books'
import { hostWith } from '../host'
import { type Bakery, openBakery } from './copying'

let bakery: Bakery
let kept: Map<string, Buffer>
let asked: string[]
/** Lets a test change a backup while it is downloaded. */
let onTheWay: (bytes: Buffer) => Buffer
let isAway: boolean

const shaOf = (bytes: Buffer) => createHash('sha256').update(bytes).digest('hex').toUpperCase()

/** A stand-in for the maker's backup service. */
const store: typeof fetch = async (address, { headers = {}, body } = {}) => {
  const { pathname, searchParams } = new URL(String(address))
  const sent = new Headers(headers)
  asked.push(pathname)
  if (isAway) throw new TypeError('fetch failed', { cause: new Error('connect ECONNREFUSED') })
  if (pathname === '/api/backup/upload') {
    const bytes = Buffer.from(body as Uint8Array)
    const isSealed = bytes.toString('latin1', 0, 8) === 'VXBACKUP'
    if (!isSealed || shaOf(bytes) !== sent.get('x-vx-sha256')?.toUpperCase()) return new Response('{}', { status: 400 })
    kept.set(`${sent.get('x-vx-company')}/${kept.size}`, bytes)
    return Response.json({ bytes: bytes.length })
  }
  if (pathname === '/api/backup/fetch') {
    const bytes = kept.get(searchParams.get('key') ?? '')
    if (!bytes) return Response.json({ error: 'There is no such copy.' }, { status: 404 })
    return new Response(new Uint8Array(onTheWay(bytes)), { headers: { 'x-vx-sha256': shaOf(bytes) } })
  }
  if (pathname === '/api/backup/prune') return Response.json({ removed: 0, ...JSON.parse(String(body)) })
  const backups = [...kept].map(([key, { length }]) => ({ key, bytes: length, uploaded: new Date().toISOString() }))
  return Response.json({ backups, quota: { objects: kept.size, maxObjects: 40, bytes: 0 } })
}

beforeEach(async () => {
  ;[kept, asked, onTheWay, isAway] = [new Map(), [], (bytes) => bytes, false]
  bakery = await openBakery({ fetch: store })
})
afterEach(() => bakery.close())

const switchOn = async () => {
  await bakery.seal()
  await bakery.ask('cloud:settings', { endpoint: 'https://store.example/', enabled: true })
}
const localFiles = () => readdirSync(join(bakery.company, 'Backups'))

test('a sealed copy goes to the store, whoever it is for, and comes back as books', async () => {
  const { ask, answers, folder } = bakery
  await expect(ask('cloud:send')).rejects.toThrow('Set a backup passphrase first. Only encrypted backups are sent.')
  await expect(ask('cloud:list')).rejects.toThrow('No backup service address is set.')
  await switchOn()
  expect(await ask('cloud:send')).toMatchObject({ entries: 2, cloud: { endpoint: 'https://store.example' } })
  expect(localFiles()).toEqual([expect.stringMatching(/^company-.*\.orvane$/)])
  const { companyId, lastUpload } = await ask('cloud:status')
  expect([companyId, lastUpload]).toEqual([expect.stringMatching(/^co-[a-z\d]{1,12}$/), expect.any(String)])

  const [copy] = (await ask('cloud:list')).backups
  expect(copy?.key).toBe(`${companyId}/0`)
  answers.folder = folder('Restored')
  const restoring = { key: copy?.key ?? '' }
  expect(await ask('cloud:restore', restoring)).toMatchObject({ entries: 2, manifest: { company: 'Harbour Bakery' } })
  expect(readdirSync(answers.folder)).toEqual(['company.orvane'])
  const before = asked.length
  await expect(ask('cloud:restore', restoring)).rejects.toThrow('There is already a company file in')
  for (const keep of [0, 2.5]) await expect(ask('cloud:prune', { keep })).rejects.toThrow('Keep at least one copy.')
  expect(asked).toHaveLength(before)
  expect(await ask('cloud:prune')).toMatchObject({ keep: 30, company: companyId })
})

test.each<[string, (bytes: Buffer) => Buffer, string]>([
  ['cut short', (bytes) => bytes.subarray(0, -1), 'That backup did not come back intact.'],
  ['gone', () => Buffer.from('<html>'), 'That backup did not come back intact.'],
])('a copy that comes back %s leaves nothing', async (_, spoil, refusal) => {
  const { ask, answers, folder } = bakery
  await switchOn()
  await ask('cloud:send')
  onTheWay = spoil
  answers.folder = folder('Restored')
  await expect(ask('cloud:restore', { key: [...kept.keys()][0] ?? '' })).rejects.toThrow(refusal)
  expect(readdirSync(answers.folder)).toEqual([])
})

test('a store that is away costs no backup, and a caller that keeps going is told of both', async () => {
  const { ask } = bakery
  await switchOn()
  isAway = true
  const sentence = 'Could not reach the backup service: connect ECONNREFUSED.'
  await expect(ask('cloud:send')).rejects.toThrow(sentence)
  expect(localFiles()).toHaveLength(1)
  expect(await ask('cloud:send', { keepsGoing: true })).toMatchObject({ entries: 2, cloudError: sentence })
  expect(localFiles()).toHaveLength(2)
  expect(await ask('cloud:status')).toMatchObject({ lastUpload: '' })
})

test('another program can have a copy sent, sealed with the passphrase that this computer remembers', async () => {
  await switchOn()
  const send = (secret?: string) => askedBy('key', () => bakery.ask('cloud:send', { secret }))
  expect(await send()).toMatchObject({ entries: 2, cloud: { endpoint: 'https://store.example' } })
  await expect(send('mine')).rejects.toThrow('No key hands over a passphrase.')
})

test('what is not sealed is refused before anybody is asked', async () => {
  const { ask, api } = bakery
  await switchOn()
  const { local } = await ask('company:backup')
  const by = { host: hostWith({ fetch: store }), installationId: '' }
  await expect(uploadBackup(api.db as Books, local.path, by)).rejects.toThrow('Nothing unencrypted is ever sent.')
  expect(asked).toEqual([])
})

test('a copy that arrives after the company was closed is no failure', async () => {
  const { ask, api } = bakery
  await switchOn()
  const sending = ask('cloud:send')
  await expect.poll(() => asked.length).toBe(1)
  api.closeCompany()
  expect(await sending).toMatchObject({ cloud: { endpoint: 'https://store.example' } })
})
