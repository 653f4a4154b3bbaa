/** A program with a company open whose local API runs, as other programs on this computer find it. */
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createApi } from '../../src/api'
import type { Host } from '../../src/core/host'
import type { Books } from '../../src/core/ledger/books'
import { createToken } from '../../src/core/local-api/keys'
import { availableScopes, type Scope } from '../../src/core/local-api/scopes'
import { hostWith } from '../host'

export type Program = Awaited<ReturnType<typeof startProgram>>

export async function startProgram(services: Partial<Host> = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'local-api-'))
  let chosen = ''
  // The settings of the AI apps that this computer really has are none of a test's business.
  const home = mkdtempSync(join(tmpdir(), 'home-'))
  const places = { homeDir: home, appDataDir: home, localAppDataDir: home }
  const host = hostWith({ chooseFolder: async () => chosen, ...places, ...services })
  const api = createApi(host)

  /** Makes a company in a folder of this name, or opens it. */
  async function open(name: string, operation: 'company:new' | 'company:open' = 'company:new') {
    chosen = join(folder, name)
    mkdirSync(chosen, { recursive: true })
    await api.call(operation)
  }
  await open('Harbour Bakery')
  const { url } = (await api.call('api:serverStart', { port: 0 })) as { url: string }

  return {
    folder,
    url,
    host,
    api,
    open,
    books: () => api.db as Books,
    /** Issues a key; one that may do everything that a key can, unless scopes are given. */
    key: (scopes: Scope[] = availableScopes().map(({ scope }) => scope), name = `Key ${Math.random()}`) =>
      createToken(api.db as Books, { name, scopes }).token,
    async shutDown() {
      api.closeCompany()
      for (const made of [folder, home]) rmSync(made, { recursive: true })
    },
  }
}

export interface Sent {
  key?: string
  body?: unknown
  method?: string
}

/** Asks the local API as a script does: by default posts, and gives the status with what was answered. */
export async function ask(url: string, path: string, { key, body, method = 'POST' }: Sent = {}) {
  const reply = await fetch(url + path, {
    method,
    headers: key ? { authorization: `Bearer ${key}` } : {},
    body: method === 'POST' ? (typeof body === 'string' ? body : JSON.stringify(body ?? {})) : undefined,
  })
  const text = await reply.text()
  return { status: reply.status, headers: reply.headers, reply: text ? JSON.parse(text) : null }
}
