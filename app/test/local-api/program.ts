/** A program with an open company and a running local API, for tests that call it as other programs do. */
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
  // A home folder of its own, so that the tests never touch the settings of real AI apps on this computer.
  const home = mkdtempSync(join(tmpdir(), 'home-'))
  const places = { homeDir: home, appDataDir: home, localAppDataDir: home }
  const host = hostWith({ chooseFolder: async () => chosen, ...places, ...services })
  const api = createApi(host)

  /** Creates a company in a folder with this name, or opens it. */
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
    /** Issues a key, with all scopes unless some are given. */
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

/** Calls the local API, by default with POST, and returns the status and the answer. */
export async function ask(url: string, path: string, { key, body, method = 'POST' }: Sent = {}) {
  const reply = await fetch(url + path, {
    method,
    headers: key ? { authorization: `Bearer ${key}` } : {},
    body: method === 'POST' ? (typeof body === 'string' ? body : JSON.stringify(body ?? {})) : undefined,
  })
  const text = await reply.text()
  return { status: reply.status, headers: reply.headers, reply: text ? JSON.parse(text) : null }
}
