/** Runs the local API for the company that is open, and for no other that is opened after it. */
import { AsyncResource } from 'node:async_hooks'
import type { Host } from '../core/host'
import { type Books, getMeta, setMeta } from '../core/ledger/books'
import type { Link } from '../core/links'
import { deliverEveryMinute } from '../core/local-api/delivering'
import type { Program } from '../core/local-api/routes'
import { type ApiServer, DEFAULT_API_PORT, startApiServer } from '../core/local-api/server'
import { companyCloudId } from '../core/services/settings'
import type { OpenCompany } from './engine'
import { isCopy } from './folder'

export interface LocalApi {
  /** Null while it does not run. */
  readonly server: ApiServer | null
  /** Begins to serve the open company. */
  start(port?: number): Promise<ApiServer>
  stop(): Promise<void>
  /** Begins in the background when somebody on this computer has asked for that. */
  startIfWanted(): void
  /** Hangs up on everybody at once, unless the folder that is opened next is the one that it serves. */
  leaveFor(dir?: string): void
}

interface Serving extends Program, Pick<Host, 'fetch' | 'secrets'> {
  company(): OpenCompany | null
  /** Opens its books anew when another file lies in their place by now, or their drive has slept. */
  wake(): void
}

/** Whoever is cut off does again what was done. The longest calls copy large books. */
const CALLS_END_WITHIN_MS = 60_000

/** A second copy of the program on one computer needs a port of its own, which ORVANE_API_PORT names. */
export const usualPort = (): number => Number(process.env.ORVANE_API_PORT) || DEFAULT_API_PORT

/** Lets it start by itself whenever the company is opened on this computer. */
export function rememberToStart(db: Books): void {
  setMeta(db, 'api_autostart', 1)
  for (const link of apiLinks(db)) db.links.allow(link)
}

/** The local API itself, where it is to start by itself. */
export const apiLinks = (db: Books): Link[] =>
  getMeta(db, 'api_autostart') === '1'
    ? [
        {
          about: 'The local API, through which other programs on this computer reach these books, starts by itself',
          terms: ['api', companyCloudId(db)],
        },
      ]
    : []

export function createLocalApi({ company, wake, fetch, secrets, ...program }: Serving): LocalApi {
  // Whatever is started within a call belongs to it, and so would all that other programs do from then on.
  const outside = new AsyncResource('LocalApi')
  let running: { dir: string; server: ApiServer; delivering: AbortController } | null = null
  let turn: Promise<unknown> = Promise.resolve()

  /** One thing after another: a port has to be free before it is taken again. */
  function inTurn<Result>(work: () => Promise<Result>): Promise<Result> {
    const mine = turn.then(work)
    turn = mine.catch(() => {})
    return mine
  }

  async function stop(patienceMs?: number): Promise<void> {
    const stopping = running
    running = null
    stopping?.delivering.abort()
    await stopping?.server.stop(patienceMs)
  }

  /** The company in a folder, for as long as it is the open one. */
  const openIn = (dir: string): OpenCompany | null => (company()?.dir === dir ? company() : null)

  async function serve(dir: string, port: number): Promise<ApiServer> {
    await stop(CALLS_END_WITHIN_MS)
    const books = () => openIn(dir)?.db ?? null
    // A call takes its time to arrive, and another company may be open by now.
    const handle: Program['handle'] = async (op, payload) =>
      books() ? program.handle(op, payload) : { ok: false, error: 'Other books are open by now, so nothing was done.' }
    const server = await startApiServer({ ...program, handle, wake, books, port })
    if (!books()) {
      await server.stop(0)
      throw new Error('The company was closed before its local API had started.')
    }
    running = { dir, server, delivering: deliverFrom(dir) }
    return server
  }

  function deliverFrom(dir: string): AbortController {
    const delivering = new AbortController()
    const queue = (): Books | null => {
      wake()
      const open = openIn(dir)
      // While another machine has the books, their messages are for that one to send.
      return open && !isCopy(open) ? open.db : null
    }
    deliverEveryMinute(queue, { fetch, secrets, signal: delivering.signal })
    return delivering
  }

  const start = async (port = usualPort()): Promise<ApiServer> => {
    const dir = company()?.dir
    if (!dir) throw new Error('No company file is open.')
    return inTurn(() => outside.runInAsyncScope(serve, null, dir, port))
  }

  return {
    get server() {
      return running?.server ?? null
    },
    start,
    stop: () => inTurn(() => stop(CALLS_END_WITHIN_MS)),
    startIfWanted() {
      const db = company()?.db
      // The company is open, whether or not its API can start.
      if (db && !running && apiLinks(db).some(db.links.has)) start().catch(() => {})
    },
    leaveFor(dir) {
      if (running && running.dir !== dir) turn = Promise.all([turn, stop(0)])
    },
  }
}
