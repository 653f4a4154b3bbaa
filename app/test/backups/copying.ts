/** A company with a few entries, on a computer that can store secrets, for testing backups. */
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Operations, Payload } from '../../src/api'
import { createApi } from '../../src/api'
import { rememberKey, setBackupKey } from '../../src/core/backups/passphrase'
import { setBackupSettings } from '../../src/core/backups/settings'
import type { Host, SecretStore } from '../../src/core/host'
import type { Books } from '../../src/core/ledger/books'
import { hostWith } from '../host'

export const SECRET = 'Nine slow herons, 1 pond'

export async function openBakery(services: Partial<Host> = {}) {
  const home = mkdtempSync(join(tmpdir(), 'bakery-'))
  const folder = (name: string) => {
    mkdirSync(join(home, name), { recursive: true })
    return join(home, name)
  }
  const answers = { folder: folder('Harbour Bakery') as string | null, hasSecretStore: true }
  const secrets: SecretStore = {
    available: () => answers.hasSecretStore,
    encrypt: (text) => Buffer.from(text).toString('base64'),
    decrypt: (wrapped) => Buffer.from(wrapped, 'base64').toString(),
  }
  const api = createApi(hostWith({ chooseFolder: async () => answers.folder, secrets, ...services }))
  const ask = <Name extends keyof Operations>(name: Name, payload?: Payload<Name>) =>
    api.call(name, payload as object) as Promise<Awaited<ReturnType<Operations[Name]>>>
  await ask('company:new')
  const post = (memo: string) =>
    ask('entries:post', {
      date: '2026-03-31',
      memo,
      lines: [
        { code: '6600', debit: 100 },
        { code: '1000', credit: 100 },
      ],
    })
  await post('Rent')
  await post('Flour')
  /** Turns on encrypted backups. The passphrase has weaker settings than usual, so that the tests run faster. */
  const seal = async ({ isRemembered = true } = {}) => {
    const db = api.db as Books
    await setBackupKey(db, SECRET, { kdf: { N: 1024, r: 8, p: 1 }, allowWeakSettings: true })
    if (isRemembered) rememberKey(db, SECRET, secrets)
    setBackupSettings(db, { encrypt: true })
  }
  return {
    api,
    ask,
    post,
    seal,
    answers,
    folder,
    company: folder('Harbour Bakery'),
    close() {
      api.closeCompany()
      rmSync(home, { recursive: true })
    },
  }
}

export type Bakery = Awaited<ReturnType<typeof openBakery>>
