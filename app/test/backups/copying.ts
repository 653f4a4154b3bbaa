/** A company with a few entries, on a computer that remembers secrets, for the tests of its copies. */
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { vi } from 'vitest'
import type { Operations, Payload } from '../../src/api'
import { createApi } from '../../src/api'
import type { Host, SecretStore } from '../../src/core/host'
import { hostWith } from '../host'

// Each try of a passphrase takes long on purpose, and much longer on a busy computer.
vi.setConfig({ testTimeout: 60_000 })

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
  return {
    api,
    ask,
    post,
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
