/** How a computer works in the books of another one that hosts. */
import { randomUUID } from 'node:crypto'
import { openAsBlob } from 'node:fs'
import { basename } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { Api, Envelope } from '../api'
import { needs } from '../core/access/permissions'
import type { FilesQuestion } from '../core/host'
import type { SentFile } from './crossing-files'
import { answerIn, urlOf } from './lan'

export const CALL_PATH = '/orvane/call'
/** Where a file goes that was chosen on a joined computer. */
export const FILE_PATH = '/orvane/file'
export const FILE_TYPE = 'application/octet-stream'

/** How long a call waits for its answer. */
export const PATIENCE_MS = 30_000
const ASK_AGAIN_AFTER_MS = 500

/** The failures that come before anything was sent. */
const NOT_REACHED = /^(ECONNREFUSED|EHOSTUNREACH|ENETUNREACH|EHOSTDOWN|ENOTFOUND|EAI_AGAIN|UND_ERR_CONNECT_TIMEOUT)$/
/** Those after which the host may still have the call, and its answer. */
const LOST = /^(ECONNRESET|EPIPE|UND_ERR_SOCKET)$/

/** What this computer knows of the host that it works with. */
export interface Acquaintance {
  /** The folder of the company that the window shows. Should the host open another one, it gets none of the calls. */
  company?: string
  /** How far the host's clock is ahead of this one. */
  aheadMs?: number
}

/** What a host answers: the engine's own reply, and what goes with it. */
export type HostReply = Envelope & {
  /** What was made or opened for the person at this computer. */
  files?: SentFile[]
  /** The page that they are to see in their own browser. */
  page?: string
  /** What they are to choose before the call can be done. */
  wanted?: FilesQuestion
}

/**
 * As the engine's own `handle`. Calls with the same mark are one call, which the host does once. `files` are those that were
 * chosen for it.
 */
export type Calling = (...call: [...Parameters<Api['handle']>, mark?: string, files?: string[]]) => Promise<HostReply>

/**
 * Sends operations to the computer that hosts at an address, and gives that engine's own replies. An answer that was lost
 * on the way is asked for again, and a host that wakes up too late leaves the call alone.
 */
export function remoteHandle(address: string, host: Acquaintance, patienceMs = PATIENCE_MS): Calling {
  return async (name, payload, token, mark = randomUUID(), files) => {
    const givesUpAt = Date.now() + patienceMs
    const until = host.aheadMs === undefined ? undefined : givesUpAt + host.aheadMs
    const body = JSON.stringify({ name, payload, company: host.company, mark, until, files })
    const headers = { 'content-type': 'application/json', ...(token && { authorization: `Bearer ${token}` }) }
    const signal = AbortSignal.timeout(patienceMs)
    for (let isFirst = true; !signal.aborted; isFirst = false) {
      try {
        const reply = await fetch(urlOf(address, CALL_PATH), {
          method: 'POST',
          headers,
          body,
          redirect: 'error',
          signal,
        })
        host.aheadMs = Date.parse(reply.headers.get('date') ?? '') - Date.now()
        const envelope: HostReply = await answerIn(reply)
        if (typeof envelope?.ok === 'boolean') return envelope
        break
      } catch (error) {
        const { code = '' } = Object((error as Error).cause) as NodeJS.ErrnoException
        if (isFirst && NOT_REACHED.test(code)) {
          return {
            ok: false,
            error: `${address} cannot be reached. Check that Orvane is open there and hosting.`,
            isUnanswered: true,
          }
        }
        if (!LOST.test(code)) break
        await wait(ASK_AGAIN_AFTER_MS)
      }
    }
    return {
      ok: false,
      error: `The connection to ${address} broke before it answered. ${needs(name)?.endsWith('.read') ? 'Try again.' : 'Check whether your last change is there before you make it again.'}`,
      isUnanswered: true,
    }
  }
}

/** How long a file may take to cross. */
const FILE_PATIENCE_MS = 300_000

/** Sends the files that somebody has chosen here to the host, and gives what it knows them by. */
export function sendFiles(address: string, paths: string[], token?: string | null): Promise<string[]> {
  return Promise.all(
    paths.map(async (path) => {
      const reply = await fetch(urlOf(address, `${FILE_PATH}?name=${encodeURIComponent(basename(path))}`), {
        method: 'POST',
        headers: { 'content-type': FILE_TYPE, ...(token && { authorization: `Bearer ${token}` }) },
        body: await openAsBlob(path),
        redirect: 'error',
        signal: AbortSignal.timeout(FILE_PATIENCE_MS),
      })
      const envelope: Envelope<string> = await answerIn(reply)
      if (!envelope.ok) throw new Error(envelope.error)
      return envelope.data
    }),
  )
}
