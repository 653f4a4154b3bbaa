/** Calls operations with values that no screen would send. New operations are included by themselves. */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import Database from 'better-sqlite3'
import { expect, vi } from 'vitest'
import { createApi } from '../../src/api'
import {
  asksForFiles,
  bringsFile,
  needsThisComputer,
  OPERATIONS,
  onlyReads,
  opensPage,
} from '../../src/core/access/operations'
import { type Books, transact } from '../../src/core/ledger/books'
import { emptyJournal } from '../../src/core/ledger/storage/file-journal'
import { chance, FIRST_DAY, LAST_DAY } from '../chance'
import { hostWith } from '../host'
import { calendar, disagreements, furnish, happenings } from '../random-days'
import { unsound } from '../soundness'

const by = chance(7)

/** Valid values for fields, by their names. Fields that are not listed are left out. */
const FITTING: [fields: RegExp, value: () => unknown][] = [
  [/^(customer|vendor|item|class|budget|worker|job|assembly|\w*location)Id$/i, () => 1 + by.below(3)],
  [/^(id|\w+Id)$/, () => 1 + by.below(60)],
  [/^(from|\w+Start)$/, () => FIRST_DAY],
  [/^(to|asOf|today|on|date|\w+Date|\w+End)$/, () => LAST_DAY],
  [/^(name|code|reason|memo|reference|like)$/, () => `Some ${by.below(1e9)}`],
  [/^(amount|annual|unitPrice|qtyMilli|qtyChange|hours|rate)$/, () => 1 + by.below(200)],
  [/Cents$/, () => 1 + by.below(200)],
  [/^itemCode$/, () => 'NUT'],
  [/^accountCode$/, () => '6600'],
  [/^revenueAccountCode$/, () => '4000'],
  [/^year$/, () => 2026],
  [/^period$/, () => '2026-03'],
  [/^periodEnd$/, () => '2025-12-31'],
  [/^type$/, () => 'asset'],
  [/^outcome$/, () => 'accepted'],
  [/^method$/, () => 'fifo'],
  [/^table$/, () => 'invoices'],
  [/^stages$/, () => [{ name: 'All', percentBp: 10_000 }]],
  [/^others$/, () => [{ accountCode: '4900', amount: 5 }]],
  [/^lines$/, () => LINES.map((line) => ({ ...line }))],
]
const fitting = (field: string) => FITTING.find(([fields]) => fields.test(field))?.[1]()

/** Lines that are valid for an entry, a bill and an invoice. */
const LINES = [
  { code: '6600', debit: 70, itemCode: 'NUT', amount: 90, qty: 1500, unitPrice: 300 },
  { code: '1000', credit: 70, itemCode: 'OIL', amount: 20, qty: 2000, unitPrice: 5 },
]

const MISFITS = [undefined, null, true, {}, [1], 'abc', '1e3', -1, 2 ** 60, '__proto__', 'half\0 typed \ud83d']

/**
 * Operations that are not called. After `users:create` everything else would need a sign-in. Backups and accountant's
 * copies are slow. Operations that start the local API remember that in the books even when they fail later.
 */
const LEFT_OUT = /^(users:|api:(server|connect)|(accountant:export|company:backup)$)/
/**
 * These can post to any account and change any entry, so documents and ledger may differ afterwards. So may they after
 * an asset was recorded by mistake: its purchase stays in the books.
 */
const AT_WILL = /^((accounts|entries|classify):|assets:void$)/
/** These close the books, after which most other operations would be refused. */
const LAST = /^lock:/

/** These read a whole year or write many files each time, so they get a tenth of the calls. */
const SLOW = /^(entries:twice|workpapers:build)$/

/** The areas of one half of the operations. Each half is a test of its own, so that both run at once. */
export const TRADE: ReadonlySet<string> = new Set(['sales', 'purchases', 'banking'])

/** Holds that operations do all that they are asked or refuse with a sentence, and that the books stay sound. */
export async function weatherStorm(isCalled: (area: string) => boolean): Promise<void> {
  // Operations without a date use today's. Later than `LAST_DAY` the final checks would not see them.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(LAST_DAY) })
  const folder = mkdtempSync(join(tmpdir(), 'storm-'))
  let chosen: string | null = folder
  const faults: string[] = []
  /** The operation that is being called. */
  let running = ''
  /** Notes a fault when an operation brings a person what its row does not say: joined computers would not get it. */
  const brings = (isDeclared: (name: string) => boolean) => () => {
    if (!isDeclared(running) && !needsThisComputer(running)) faults.push(`${running} does not say what it brings`)
  }
  const api = createApi(
    hostWith({
      chooseFolder: async () => chosen,
      chooseFiles: async () => {
        brings(asksForFiles)()
        return null
      },
      reveal: brings(bringsFile),
      made: brings(bringsFile),
      openExternal: async () => brings(opensPage)(),
      fetch: async () => new Response('{}'),
      homeDir: folder,
    }),
  )
  await api.call('company:new')
  chosen = null
  const db = api.db as Books
  db.pragma('synchronous = OFF')
  doBusiness(db)
  const onlooker = new Database(join(folder, 'company.orvane'), { readonly: true })
  /** A number that differs after every committed change to the books. */
  const version = () => {
    // Emptying SQLite's journal changes the number too, so it is done before each look.
    emptyJournal(db)
    return onlooker.pragma('data_version', { simple: true })
  }

  /** Calls an operation, and notes a fault when it changes the books although it only reads or has refused. */
  async function call(name: string, payload: object, misfit = ''): Promise<{ ok: boolean }> {
    const before = version()
    running = name
    const refusal = await api.call(name, payload).then(
      () => null,
      (refusal: Error) => refusal,
    )
    const mayChange = !refusal && !onlyReads(name)
    if ((refusal && refusal.name !== 'Error') || (!mayChange && version() !== before)) {
      faults.push(`${name} ${misfit}: ${refusal?.message ?? 'was only to read, and changed the books'}`)
    }
    return { ok: !refusal }
  }

  const known = new Set<string>()
  /** Calls an operation with valid values, apart from `misfit`. Returns the names of the fields that it has read. */
  async function ask(name: string, misfit: Record<string, unknown> = {}): Promise<string[]> {
    const looked = new Set<string>()
    const payload = { ...Object.fromEntries([...known].map((field) => [field, fitting(field)])), ...misfit }
    const watched = new Proxy(payload, {
      get(_, field: string) {
        if (!known.has(field)) payload[field] = fitting(field)
        known.add(field)
        looked.add(field)
        return payload[field]
      },
    })
    await call(name, watched, JSON.stringify(misfit))
    return [...looked]
  }

  async function storm(names: string[]) {
    const fieldsOf = new Map(names.map((name) => [name, new Set<string>()]))
    for (let round = 0; round < 10; round++) {
      for (const [name, fields] of fieldsOf) for (const field of await ask(name)) fields.add(field)
    }
    for (const [name, fields] of fieldsOf) {
      // An operation that copies its payload reads every known field. For those a quarter of the calls is enough.
      const often = (fields.size < 20 ? 1 : 4) * (SLOW.test(name) ? 10 : 1)
      for (const field of fields) {
        for (const misfit of MISFITS) if (by.below(often) === 0) await ask(name, { [field]: misfit })
      }
    }
  }

  const operations = [...OPERATIONS].flatMap(([name, { area }]) => (isCalled(area) && !LEFT_OUT.test(name) ? name : []))
  const answering = async () => {
    const names: string[] = []
    for (const name of operations) if ((await call(name, WHEN)).ok) names.push(name)
    return names
  }
  const lists = await answering()
  await storm(operations.filter((name) => !AT_WILL.test(name) && !LAST.test(name)))
  expect(disagreements(db, LAST_DAY)).toEqual([])
  await storm(operations.filter((name) => AT_WILL.test(name)))
  await storm(operations.filter((name) => LAST.test(name)))

  expect(faults).toEqual([])
  expect(await answering()).toEqual(expect.arrayContaining(lists))
  expect(unsound(db)).toEqual([])
  onlooker.close()
  api.closeCompany()
  rmSync(folder, { recursive: true })
  vi.useRealTimers()
}

const WHEN = { from: FIRST_DAY, to: LAST_DAY, asOf: LAST_DAY }

function doBusiness(db: Books): void {
  transact(db, () => furnish(db))
  for (let times = 0; times < 300; times++) {
    try {
      happenings[by.pick(calendar)]?.happen(db, by)
    } catch {
      // Random events are often refused.
    }
  }
}
