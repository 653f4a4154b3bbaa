/** The operations that connect AI apps to the books. */
import { existsSync, realpathSync } from 'node:fs'
import { dirname, join } from 'node:path'
import {
  type AiClient,
  CLIENTS,
  type Connection,
  clientNamed,
  connectConfig,
  keyName,
} from '../core/assistants/ai-apps'
import { type AiApp, isInstalled, strandedKey, writeAppConfig } from '../core/assistants/connecting'
import { toolSummary } from '../core/assistants/tools'
import { textFrom } from '../core/input'
import { ownNodeIn } from '../core/installation/own-node'
import { transact } from '../core/ledger/books'
import { createToken, listTokens, revokeToken } from '../core/local-api/keys'
import { scopesOfRole } from '../core/local-api/scopes'
import { DEFAULT_API_PORT } from '../core/local-api/server'
import type { Engine } from './engine'
import { apiUrl, bridgeScript } from './local-api'
import { rememberToStart, usualPort } from './local-api-running'

/** Those that this program can connect by itself. */
const APPS = CLIENTS.filter((client): client is AiApp => client.install !== undefined)

export const assistants = {
  'api:tools': toolSummary,
  'api:clients': () => CLIENTS.map(({ id, name, transport }) => ({ id, name, transport })),

  /** What a person puts into an app's settings by hand. */
  'api:connect'(engine: Engine, { client, token }: { client: string; token: string }) {
    engine.requireCompany()
    return connectConfig(clientNamed(client), connectionWith(token, engine))
  },

  'api:apps': (engine: Engine) =>
    APPS.map((app) => {
      const { id, name, short, install } = app
      const [key] = keysOf(app, engine)
      return {
        ...{ id, name, short, found: isInstalled(app, engine.host), connected: key !== undefined },
        // That its settings are written does not say that it has read them. Its first call does.
        ...{ calls: key?.calls ?? 0, lastUsed: key?.last_used_at ?? null, restart: install.restart },
        isStranded: strandedKey(app, engine.host) !== null,
      }
    }),

  'api:connectApp': connectApp,

  /** Tells the apps that would start what is gone from this computer where it is now. Each keeps its key. */
  'api:mendApps'(engine: Engine) {
    const names: string[] = []
    for (const app of APPS) {
      const token = strandedKey(app, engine.host)
      if (!token) continue
      writeAppConfig(app, connectionWith(token, engine), engine.host)
      names.push(app.short)
    }
    return { names }
  },

  'api:connectClaude': (engine: Engine) => connectApp(engine, { client: 'claude' }),

  /** Writes the settings of Claude with a key that the person has. */
  'api:addToClaude'(engine: Engine, { token }: { token: string }) {
    engine.requireCompany()
    return { files: writeAppConfig(appNamed('claude'), connectionWith(token, engine), engine.host) }
  },
}

/** The API runs from now on whenever this company is open, and the app gets a key of its own in place of any before. */
async function connectApp(engine: Engine, { client }: { client: string }) {
  const { localApi, host, requireCompany } = engine
  const company = requireCompany()
  const app = appNamed(client)
  rememberToStart(company.db)
  if (!localApi.server) await localApi.start()

  const { db } = requireCompany()
  // All of it or nothing: the key that the app has goes on working until it has another.
  return transact(db, () => {
    for (const { id } of keysOf(app, engine)) revokeToken(db, { tokenId: id })
    const { token, scopes } = createToken(db, {
      name: keyName(app),
      scopes: [...scopesOfRole('bookkeeper'), 'reports.write'],
    })
    const files = writeAppConfig(app, connectionWith(token, engine), host)
    return { files, scopes, restart: app.install.restart, name: app.short }
  })
}

function appNamed(client: string): AiApp {
  const app = APPS.find(({ id }) => id === client)
  if (!app) throw new Error('Orvane cannot set that app up by itself. Use Copy it instead.')
  return app
}

const keysOf = (client: AiClient, { company }: Engine) =>
  company ? listTokens(company.db).filter(({ name }) => name === keyName(client)) : []

/** Homebrew's own names for the Node that it has installed last. */
const LINKS = ['/opt/homebrew/bin/node', '/usr/local/bin/node']

/** The Node that runs now, by a path that will most likely outlive its next update. */
function lastingNode(): string {
  const own = ownNodeIn(join(dirname(bridgeScript()), '../..'))
  const leadsHere = (link: string) => existsSync(link) && realpathSync(link) === process.execPath
  return existsSync(own) ? own : (LINKS.find(leadsHere) ?? process.execPath)
}

/** A copy of the program that has another port than the usual one says so to whatever it is connected with. */
const connectionWith = (token: string, { localApi }: Engine): Connection => ({
  token: textFrom(token, 'Issue a key first. The configuration has to carry one.').trim(),
  script: bridgeScript(),
  runtime: {
    command: lastingNode(),
    ...(usualPort() !== DEFAULT_API_PORT && { env: { ORVANE_API_PORT: String(usualPort()) } }),
  },
  url: apiUrl(localApi),
})
