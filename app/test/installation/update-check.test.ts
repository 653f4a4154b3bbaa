import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { createApi } from '../../src/api'
import { DOWNLOAD_URL } from '../../src/core/installation/sites'
import { isNewer } from '../../src/core/installation/update-check'
import { hostWith } from '../host'

test.each([
  ['1.19.10', '1.19.9', true],
  ['1.20.0-beta.2', '1.20.0', false],
  ['1.2.0', '1.2', false],
  ['2', '1.9.9', true],
  ['1.9', '2.0', false],
  ['v3.0', '1.0', false],
  ['3..0', '1.0', false],
  ['3.0', 'unknown', false],
])('version %s is newer than %s: %s', (latest, current, expected) => expect(isNewer(latest, current)).toBe(expected))

const configDir = mkdtempSync(join(tmpdir(), 'settings-'))
afterAll(() => rmSync(configDir, { recursive: true }))

/** The program, with this answer from the maker's site. */
const apiWith = (answer: () => Response) => createApi(hostWith({ configDir, fetch: async () => answer() }))

const nothing = { checked: false, newer: false, current: '2.1.5' }

test.each([
  ['a server in trouble', () => new Response('{"version":"9.0"}', { status: 500 })],
  ['a page instead of a feed', () => new Response('<html>')],
  ['a version that is far too long for one', () => Response.json({ version: `9.${'0'.repeat(50)}` })],
  ['a feed without a version', () => new Response('{"version":9}')],
  ['null', () => new Response('null')],
  [
    'no network',
    () => {
      throw new TypeError('fetch failed')
    },
  ],
])('%s tells of no newer version', async (_cause, answer) => {
  expect(await apiWith(answer).call('app:update')).toEqual(nothing)
})

test('a version that was declined is not offered again, the next one is', async () => {
  let feed: object = { version: ' 2.2.0 ', notes: 'x'.repeat(1000), url: 'https://elsewhere.example' }
  const api = apiWith(() => Response.json(feed))
  expect(await api.call('app:update')).toEqual({
    checked: true,
    newer: true,
    version: '2.2.0',
    notes: 'x'.repeat(400),
    url: DOWNLOAD_URL,
    current: '2.1.5',
  })
  await api.call('app:updateDismiss', { version: '2.2.0' })
  expect(await api.call('app:update')).toMatchObject({ checked: true, newer: false })
  feed = { version: '2.2.1', notes: 5 }
  expect(await api.call('app:update')).toMatchObject({ newer: true, notes: '' })
})
