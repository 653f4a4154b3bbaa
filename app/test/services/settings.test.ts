import { beforeEach, expect, test } from 'vitest'
import type { Books } from '../../src/core/ledger/books'
import { type CloudChanges, cloudSettings, setCloudSettings } from '../../src/core/services/settings'
import { newBooks } from '../books'

const ADDRESS = 'https://services.example'

let db: Books
beforeEach(() => {
  db = newBooks()
  setCloudSettings(db, { endpoint: ADDRESS, enabled: true })
})

test.each<[CloudChanges, object]>([
  [{}, { endpoint: ADDRESS, enabled: true, companyId: '', lastUpload: '' }],
  [{ endpoint: ' https://other.example/base// ' }, { endpoint: 'https://other.example/base', enabled: true }],
  [{ endpoint: '' }, { endpoint: '', enabled: true }],
  [
    { enabled: false, endpoint: null },
    { endpoint: ADDRESS, enabled: false },
  ],
])('%j leaves %j', (changes, settings) => {
  expect(setCloudSettings(db, changes)).toMatchObject(settings)
  expect(cloudSettings(db)).toMatchObject(settings)
})

test.each<[CloudChanges, string]>([
  [{ endpoint: 'http://services.example' }, 'The backup service address has to start with https://'],
  [{ endpoint: 'https://' }, 'The backup service address has to start with https://'],
  [{ endpoint: '', enabled: true }, 'Set the backup service address before switching cloud copies on.'],
])('%j is refused and changes nothing', (changes, refusal) => {
  expect(() => setCloudSettings(db, changes)).toThrow(refusal)
  expect(cloudSettings(db)).toMatchObject({ endpoint: ADDRESS, enabled: true })
})
