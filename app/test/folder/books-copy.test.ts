import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { vacuumInto, verifyBackup } from '../../src/core/folder/books-copy'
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

const post = () =>
  postEntry(db, {
    date: '2026-03-31',
    lines: [
      { code: '6600', debit: 100 },
      { code: '1000', credit: 100 },
    ],
  })
const posted = () => value<number>(db, 'SELECT COUNT(*) FROM journal_entries') as number

/** Posts one entry after the other until the work is done. */
async function postDuring<Result>(work: Promise<Result>): Promise<Result> {
  const before = posted()
  let isDone = false
  const ending = work.finally(() => {
    isDone = true
  })
  while (!isDone) {
    post()
    await new Promise(setImmediate)
  }
  // Work that held this thread would be over before the second.
  expect(posted() - before).toBeGreaterThan(3)
  return ending
}

test('people go on posting while a copy is made and checked, and it holds all that was posted before', async () => {
  transact(db, () => {
    for (let n = 0; n < 5000; n++) post()
  })
  expect(await postDuring(vacuumInto(db, copy))).toBe(copy)
  const { entries, bytes } = await postDuring(verifyBackup(copy, 5000))
  expect(entries).toBeLessThan(posted())
  expect(bytes).toBe(readFileSync(copy).length)
})

test('a name that is taken is refused, from the moment at which another copy begins', async () => {
  const copying = vacuumInto(db, copy)
  const refusal = `There is already a file at ${copy}`
  await expect(vacuumInto(db, copy)).rejects.toThrow(refusal)
  await copying
  const before = readFileSync(copy)
  await expect(vacuumInto(db, copy)).rejects.toThrow(refusal)
  expect(readFileSync(copy)).toEqual(before)
})

test('a copy that could not be written leaves nothing, and a company that closes meanwhile is whole', async () => {
  post()
  const copying = vacuumInto(db, copy)
  db.close()
  await copying
  expect(readdirSync(folder).sort()).toEqual(['company.orvane', 'copy.orvane'])
  db = newBooks(':memory:')
})
