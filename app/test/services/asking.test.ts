import { once } from 'node:events'
import { createServer, type IncomingMessage, type RequestListener, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { buffer } from 'node:stream/consumers'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { askService, fetchFromService, type Installation, type ServiceRequest } from '../../src/core/services/asking'
import { setCloudSettings } from '../../src/core/services/settings'
import { newBooks } from '../books'
import { hostWith } from '../host'

const SECRET = 'Sesame-4711'

let service: Server
let answer: RequestListener
let asked: { request: IncomingMessage; body: string }[]

/** Sends requests for the service's address to the test's own server. */
const throughTest: typeof fetch = (address, options) =>
  fetch(String(address).replace('https://services.example', addressOf(service)), options)
const addressOf = (server: Server) => `http://127.0.0.1:${(server.address() as AddressInfo).port}`

beforeEach(async () => {
  asked = []
  service = createServer(async (request, reply) => {
    asked.push({ request, body: String(await buffer(request)) })
    answer(request, reply)
  }).listen(0, '127.0.0.1')
  await once(service, 'listening')
})
afterEach(() => {
  service.closeAllConnections()
  service.close()
})

const installation = (credential = SECRET): Installation => ({
  host: hostWith({ fetch: throughTest, serviceCredential: credential }),
  installationId: 'this-computer',
})

const db = newBooks()
setCloudSettings(db, { endpoint: 'https://services.example/v1/' })

const ask = (request: Partial<ServiceRequest> = {}, by = installation()) =>
  askService(db, { path: '/api/bank/sync', ...request }, by)

test('a request carries who asks, and its body as what it is', async () => {
  answer = (_, reply) => reply.end('{"transactions":[]}')
  expect(await ask({ query: { item: 'a&b' } })).toEqual({ transactions: [] })
  await ask({ method: 'POST', body: { keep: 3 } }, { ...installation(), installationId: '' })
  await ask({ method: 'POST', body: Buffer.from('VXBACKUP'), headers: { 'x-vx-company': 'co-1' } })
  const seen = asked.map(({ request: { method, url, headers }, body }) => [
    ...[method, url, body, headers.authorization],
    ...[headers['x-vx-install'], headers['content-type'], headers['x-vx-company']],
  ])
  const bearer = `Bearer ${SECRET}`
  expect(seen).toEqual([
    ['GET', '/v1/api/bank/sync?item=a%26b', '', bearer, 'this-computer', undefined, undefined],
    ['POST', '/v1/api/bank/sync', '{"keep":3}', bearer, undefined, 'application/json', undefined],
    ['POST', '/v1/api/bank/sync', 'VXBACKUP', bearer, 'this-computer', 'application/octet-stream', 'co-1'],
  ])
})

test('an answer may be bytes with headers, or nothing at all', async () => {
  answer = (_, reply) => reply.setHeader('x-vx-sha256', 'AB').end(Buffer.from([0, 255]))
  const { bytes, headers } = await fetchFromService(db, { path: '/api/backup/fetch' }, installation())
  expect([[...bytes], headers.get('x-vx-sha256')]).toEqual([[0, 255], 'AB'])
  answer = (_, reply) => reply.writeHead(204).end()
  expect(await ask()).toBeNull()
})

test.each<[string, RequestListener, object]>([
  ['in words', (_, reply) => reply.writeHead(409).end('{"error":"No.","code":"X"}'), { message: 'No.', code: 'X' }],
  [
    'without any',
    (_, reply) => reply.writeHead(503).end('<html>'),
    { message: 'The service answered 503.', code: null },
  ],
  [
    'with the credential',
    (request, reply) =>
      reply.writeHead(401).end(JSON.stringify({ error: `What is ${request.headers.authorization}?` })),
    { message: 'What is Bearer …?', status: 401 },
  ],
])('a service that refuses %s', async (_, listener, refusal) => {
  answer = listener
  await expect(ask()).rejects.toMatchObject(refusal)
})

test.each<[string, RequestListener, string]>([
  ['keeps silent', () => {}, 'Could not reach the service: it did not answer in time.'],
  ['stops in the middle', (_, reply) => reply.write('{'), 'Could not reach the service: it did not answer in time.'],
  ['hangs up', (request) => request.socket.destroy(), 'Could not reach the service: other side closed.'],
  ['speaks nonsense', (_, reply) => reply.end('<html>'), 'The service gave an answer that cannot be read.'],
])('a service that %s', async (_, listener, sentence) => {
  answer = listener
  await expect(ask({ patienceMs: 300 })).rejects.toThrow(sentence)
})

test('an answer without an end is hung up on', async () => {
  const hungUp = new Promise((resolve) => {
    answer = (_, reply) => {
      const more = () => {
        while (reply.write(Buffer.alloc(2 ** 20))) {}
      }
      reply.on('drain', more).once('close', resolve)
      more()
    }
  })
  await expect(ask({ service: 'backup service' })).rejects.toThrow(
    'Could not reach the backup service: its answer has no end.',
  )
  await hungUp
})

test('the credential follows no redirect', async () => {
  answer = ({ url }, reply) => {
    if (url === '/elsewhere') reply.end('{}')
    else reply.writeHead(307, { location: '/elsewhere' }).end()
  }
  await expect(ask()).rejects.toThrow('The service answered 307.')
  expect(asked).toHaveLength(1)
})

test('a credential that no request can carry stays out of the sentence', async () => {
  await expect(ask({}, installation(`${SECRET}\n${SECRET}`))).rejects.toThrow(
    /^Could not reach the service: ((?!Sesame).)*$/s,
  )
})

test('without an address nobody is asked', async () => {
  await expect(askService(newBooks(), { path: '/', service: 'backup service' }, installation())).rejects.toThrow(
    'No backup service address is set.',
  )
})
