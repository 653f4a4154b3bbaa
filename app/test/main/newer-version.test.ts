/** Books in which a newer version of the program has written what this one does not know. */
import { cpSync, mkdirSync, mkdtempSync, renameSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import Database from 'better-sqlite3'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { allowedHere } from '../../src/core/allowed-here'
import { restoreToFile } from '../../src/core/backups/restoring'
import { readLock } from '../../src/core/folder/lock'
import { type Computer, startComputer } from './computer'

const ENTRY = {
  date: '2026-03-31',
  lines: [
    { code: '6600', debit: 100 },
    { code: '1000', credit: 100 },
  ],
}
const SENTENCE =
  'A newer version of Orvane has written in these books. You can look at them, but not post anything until you install that version here.'

let folder: string
let desk: Computer

beforeEach(async () => {
  folder = join(mkdtempSync(join(tmpdir(), 'newer-version-')), 'Harbour Bakery')
  mkdirSync(folder)
  desk = startComputer('DESK')
  await desk.choose('company:new', folder)
  await desk.ask('entries:post', ENTRY)
})
afterEach(async () => {
  await desk.shutDown()
  rmSync(join(folder, '..'), { recursive: true })
})

/** Writes in a company file as a later version would: a column of its own, and the name of what that means. */
function writeAsNewer(file: string): void {
  const db = new Database(file)
  db.exec(`ALTER TABLE journal_lines ADD COLUMN owed_by INTEGER;
    UPDATE journal_lines SET owed_by = 1;
    INSERT INTO must_know VALUES ('debts between owners')`)
  db.close()
}

test('they are looked at, on a computer that knows the file and on another, and stay free for the newer version', async () => {
  desk.api.closeCompany()
  const file = join(folder, 'company.orvane')
  writeAsNewer(file)
  const laptop = startComputer('LAPTOP')
  for (const computer of [desk, laptop]) {
    expect(await computer.choose('company:open', folder)).toMatchObject({
      name: 'Harbour Bakery',
      folderMessage: SENTENCE,
      seenAt: expect.any(String),
    })
    expect(await computer.ask('entries:list')).toHaveLength(1)
    await expect(computer.ask('entries:post', ENTRY)).rejects.toThrow(SENTENCE)
    expect(readLock(folder)).toBeNull()
  }
  await laptop.shutDown()
  const found = new Database(file)
  expect(found.prepare('SELECT COUNT(owed_by) FROM journal_lines').pluck().get()).toBe(2)
  found.close()
  await expect(restoreToFile(file, `${file}.restored`, { allowed: allowedHere() })).rejects.toThrow(
    'Install that version here first, and then open them.',
  )
})

test('a call that finds such a file in place of the open one is refused, and goes on once a known one lies there', async (t) => {
  t.skip(process.platform === 'win32', 'Windows replaces no file that is open.')
  const file = join(folder, 'company.orvane')
  await expect.poll(() => desk.ask('entries:list')).toHaveLength(1)
  cpSync(file, `${file}.known`)
  cpSync(file, `${file}.newer`)
  writeAsNewer(`${file}.newer`)
  renameSync(`${file}.newer`, file)
  await expect(desk.ask('entries:post', ENTRY)).rejects.toThrow(SENTENCE)
  renameSync(`${file}.known`, file)
  await desk.ask('entries:post', ENTRY)
  expect(await desk.ask('entries:list')).toHaveLength(2)
})
