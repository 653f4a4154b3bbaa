import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { shaOfBytes } from '../../src/core/fingerprint'
import { verifyBackup } from '../../src/core/folder/backup-check'
import { vacuumInto } from '../../src/core/folder/books-copy'
import { type Books, transact, value } from '../../src/core/ledger/books'
import { postEntry } from '../../src/core/ledger/journal'
import { newBooks } from '../books'

let folder: string
let db: Books
let copy: string

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "Baker's copies-"))
  db = newBooks(join(folder, 'company.orvane'))
  copy = join(folder, 'copy.orvane')
})
afterEach(() => {
  db.close()
  rmSync(folder, { recursive: true })
})

const post = (memo = 'Rent') =>
  postEntry(db, {
    date: '2026-03-31',
    memo,
    lines: [
      { code: '6600', debit: 100 },
      { code: '1000', credit: 100 },
    ],
  })

/** Posts entries until the work is done, and checks that none of them had to wait. */
async function postDuring<Result>(begin: () => Promise<Result>): Promise<Result> {
  const moments = [performance.now()]
  let isDone = false
  const work = begin().finally(() => {
    isDone = true
  })
  while (!isDone) {
    post()
    moments.push(performance.now())
    await new Promise(setImmediate)
  }
  const waits = moments.slice(1).map((moment, place) => moment - (moments[place] ?? 0))
  expect(Math.max(...waits)).toBeLessThan((performance.now() - (moments[0] ?? 0)) / 2)
  return work
}

// Retries, since on a busy computer a post may be late for other reasons.
test('people go on posting while a copy is made and checked, and it holds all that was posted before', {
  retry: 2,
}, async () => {
  transact(db, () => {
    for (let n = 0; n < 3000; n++) post('x'.repeat(10_000))
  })
  expect(await postDuring(() => vacuumInto(db, copy))).toBe(copy)
  const { entries, bytes } = await postDuring(() => verifyBackup(copy, 3000))
  expect(entries).toBeLessThan(value<number>(db, 'SELECT COUNT(*) FROM journal_entries') as number)
  expect(bytes).toBe(statSync(copy).size)
})

test('two copies at once cannot write to the same file', async () => {
  const copying = vacuumInto(db, copy)
  await expect(vacuumInto(db, copy)).rejects.toThrow(`There is already a file at ${copy}`)
  await copying
  expect(await verifyBackup(copy)).toMatchObject({ entries: 0 })
})

test('a company that closes while it is copied leaves only whole files', async () => {
  post()
  const copying = vacuumInto(db, copy)
  db.close()
  await copying
  expect(readdirSync(folder).sort()).toEqual(['company.orvane', 'copy.orvane'])
  expect(await verifyBackup(copy, 1)).toMatchObject({ entries: 1 })
})

test('books that let no other connection in are copied all the same', async () => {
  db.pragma('locking_mode = EXCLUSIVE')
  post()
  await vacuumInto(db, copy)
  expect(await verifyBackup(copy, 1)).toMatchObject({ entries: 1 })
})

test('a copy that could not be written leaves nothing', async () => {
  writeFileSync(db.name, 'Dear diary, '.repeat(100))
  await expect(vacuumInto(db, copy)).rejects.toThrow('database disk image is malformed')
  db.close()
  expect(readdirSync(folder)).toEqual(['company.orvane'])
})

const damage = (bytes: Buffer) => bytes.fill(7, bytes.length / 2, bytes.length / 2 + 4096)
const UNSOUND = "The copy did not pass SQLite's own check: "

test.each([
  ['an empty file', () => Buffer.alloc(0), 'That file is not a SQLite database.'],
  ['a letter', () => Buffer.from('Dear diary, '.repeat(100)), 'That file is not a SQLite database.'],
  ['a copy with a damaged page', damage, UNSOUND],
  ['half a copy', (bytes: Buffer) => bytes.subarray(0, bytes.length / 2), UNSOUND],
  ['a copy that lacks an entry', (bytes: Buffer) => bytes, 'The copy holds 1 entries but the books have 2.'],
])('%s is no backup', async (_, spoil, refusal) => {
  post()
  await vacuumInto(db, copy)
  writeFileSync(copy, spoil(readFileSync(copy)))
  await expect(verifyBackup(copy, 2)).rejects.toThrow(refusal)
})

test('checking a copy changes nothing, also when it is a company file as it lay in its folder', async () => {
  post()
  db.close()
  const before = [shaOfBytes(readFileSync(db.name)), readdirSync(folder)]
  expect(await verifyBackup(db.name, 1)).toMatchObject({ entries: 1 })
  expect([shaOfBytes(readFileSync(db.name)), readdirSync(folder)]).toEqual(before)
})
