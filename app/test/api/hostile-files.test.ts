/** Damages good files at random, and lets every import and restore read them. */
import { copyFileSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { gzipSync } from 'node:zlib'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Api, createApi } from '../../src/api'
import { seal } from '../../src/core/backups/sealing'
import type { ChangeFile } from '../../src/core/closing/accountant/change-file'
import { type Books, getMeta, setMeta, transact } from '../../src/core/ledger/books'
import { unzip } from '../../src/core/table-files/zip'
import { zip } from '../../src/core/table-files/zip-writing'
import { chance, LAST_DAY } from '../chance'
import { hostWith } from '../host'
import { disagreements, furnish } from '../random-days'
import { unsound } from '../soundness'
import { spoiltBytes, spoiltRecord } from '../spoiling'

const TRIES = 60
/** The limit for reading one file, in processor time, since other programs don't count in that. */
const PATIENCE_MS = 2000
const SECRET = 'Nine slow herons, 1 pond'

const by = chance(3)
let home: string
let api: Api
let db: Books
/** What the next dialogs return. */
let folder: string
let file: string

const ask = <Data>(name: string, payload?: object) => api.call(name, payload) as Promise<Data>

function newFolder(name: string): string {
  folder = join(home, name)
  mkdirSync(folder)
  return folder
}

beforeAll(async () => {
  home = mkdtempSync(join(tmpdir(), 'hostile-files-'))
  api = createApi(hostWith({ chooseFolder: async () => folder, chooseFiles: async () => [file] }))
  newFolder('Company')
  await ask('company:new')
  db = api.db as Books
  db.pragma('synchronous = OFF')
  transact(db, () => furnish(db))
})
afterAll(() => {
  api.closeCompany()
  rmSync(home, { recursive: true })
})

/** Whether a refusal suits the person who chose the file. "What was sent for it" only makes sense to a program. */
const isOwnSentence = ({ name, message }: Error) => name === 'Error' && !message.includes('what was sent for it')

async function backups(): Promise<string[]> {
  const { local } = await ask<{ local: { path: string } }>('company:backup')
  const [sealed, packed] = [`${local.path}.vxb`, `${local.path}.gz`]
  const quick = { kdf: { N: 1024, r: 8, p: 1 }, allowWeakSettings: true }
  await seal({ source: local.path, dest: sealed, secret: SECRET, ...quick })
  writeFileSync(packed, gzipSync(readFileSync(local.path)))
  return [local.path, sealed, packed]
}

const from = (...names: string[]) => names.map((name) => join(import.meta.dirname, '..', name))

const READERS: [kind: string, files: string[] | typeof backups, read: (path: string) => Promise<unknown>][] = [
  [
    'a statement',
    from('bank-statements/three-accounts.ofx', 'table-files/libreoffice.xlsx', 'payroll/provider-journal.csv'),
    async () => {
      const { token, mapping } = await ask<{ token: string; mapping?: object }>('import:pick')
      const reading = { token, mapping, accountId: 1, dateOrder: 'mdy' }
      await ask('import:preview', reading)
      await ask('import:commit', reading)
    },
  ],
  [
    'what another program has sold and paid',
    from('migration/till.iif', 'migration/time-clock.iif', 'migration/lists.iif'),
    async (path) => {
      await ask('iif:preview', { path })
      await ask('iif:apply', { path })
    },
  ],
  [
    'the books of another program',
    from(
      'migration/lists.iif',
      'migration/trial-balance.csv',
      'migration/receivables.csv',
      'table-files/openpyxl.xlsx',
    ),
    async (path) => {
      for (const role of ['iif', 'accounts', 'customers', 'trialBalance', 'openInvoices']) {
        await ask('qb:read', { files: { [role]: path }, cutover: LAST_DAY })
      }
    },
  ],
  [
    "a payroll provider's journal",
    from('payroll/provider-journal.csv', 'payroll/provider-journal.xlsx'),
    async (path) => {
      await ask('payroll:importPreview', { path })
      await ask('payroll:importApply', { path })
    },
  ],
  [
    'a backup',
    backups,
    async (path) => {
      newFolder(`Restored ${by.below(1e9)}`)
      await ask('backup:inspect', { path, secret: SECRET })
      await ask('backup:restore', { path, secret: SECRET }).catch((refusal) => {
        expect(readdirSync(folder)).toEqual([])
        throw refusal
      })
    },
  ],
]

test.each(READERS)('%s, however spoilt, is read or refused in words', async (_, good, read) => {
  const files = typeof good === 'function' ? await good() : good
  const faults: string[] = []
  for (let times = 0; times < TRIES; times++) {
    const original = by.pick(files)
    file = join(home, basename(original))
    writeFileSync(file, await spoiltFile(original))
    const began = process.cpuUsage()
    await read(file).catch((refusal) => {
      if (!isOwnSentence(refusal)) faults.push(String(refusal))
    })
    const { user, system } = process.cpuUsage(began)
    if (user + system > PATIENCE_MS * 1000) faults.push(`${file} took ${user + system} µs`)
  }
  expect(faults).toEqual([])
  expect([...unsound(db), ...disagreements(db, LAST_DAY)]).toEqual([])
})

const PARTS = ['workbook.xml', '_rels/workbook.xml.rels', 'sharedStrings.xml', 'styles.xml', 'worksheets/sheet1.xml']

/**
 * A damaged copy of a file. A damaged zip file is mostly refused before its content is read, so workbooks are usually
 * damaged inside and then packed again.
 */
async function spoiltFile(path: string): Promise<Buffer> {
  const bytes = readFileSync(path)
  if (!path.endsWith('.xlsx') || by.below(4) === 0) return spoiltBytes(bytes, by)
  const unpack = unzip(bytes)
  const spoilt = by.pick(PARTS)
  return zip(
    PARTS.map((part) => {
      const content = unpack(`xl/${part}`) ?? Buffer.of()
      return { name: `xl/${part}`, text: String(part === spoilt ? spoiltBytes(content, by) : content) }
    }),
  )
}

test('a small workbook that takes long to read keeps nobody else waiting', async () => {
  file = join(home, 'slow.xlsx')
  const sheet = { name: 'xl/worksheets/sheet1.xml', text: `<worksheet>${'<a/>'.repeat(3_000_000)}</worksheet>` }
  writeFileSync(file, await zip([sheet]))
  const reading = ask('import:pick').catch(({ message }) => message)
  const others = wait(1).then(() => ask('company:today'))
  expect(await Promise.race([reading, others])).toHaveProperty('today')
  expect(await reading).toBe('Every sheet in that file is empty')
})

test("an accountant's changes, however spoilt, come in whole or are refused in words", async () => {
  const path = join(home, 'copy.orvane')
  await ask('accountant:export', { path, dividingDate: '2025-06-30' })
  const changes = await changesIn(path)
  const copyOut = getMeta(db, 'accountant_out')
  const faults: string[] = []
  for (let times = 0; times < 10 * TRIES; times++) {
    const payload = spoiltRecord(changes, by)
    for (const name of ['accountant:review', 'accountant:import']) {
      await ask(name, { payload }).catch((refusal) => {
        if (!isOwnSentence(refusal)) faults.push(String(refusal))
      })
    }
    // An import that succeeded has ended the accountant's copy. This makes the next one possible.
    setMeta(db, 'accountant_out', copyOut)
  }
  expect(faults).toEqual([])
  expect([...unsound(db), ...disagreements(db, LAST_DAY)]).toEqual([])
})

/** The change file of an accountant who has posted an entry in this copy, and reversed it. */
async function changesIn(copy: string): Promise<ChangeFile> {
  const office = createApi(hostWith())
  copyFileSync(copy, join(newFolder('Accountant'), 'company.orvane'))
  await office.openCompanyFolder(folder)
  const lines = [
    { code: '1000', debit: 500 },
    { code: '4000', credit: 500 },
  ]
  const id = await office.call('entries:post', { date: '2025-03-31', memo: 'Adjustment', lines })
  await office.call('entries:reverse', { id, date: '2025-03-31' })
  const { payload } = (await office.call('accountant:changes')) as { payload: ChangeFile }
  office.closeCompany()
  return payload
}
