/** How a computer works in the books of another one that hosts. */
import { randomUUID } from 'node:crypto'
import { setTimeout as wait } from 'node:timers/promises'
import type { Api, Envelope } from '../api'
import { urlOf } from './lan'

export const CALL_PATH = '/orvane/call'

/** What belongs to the computer that somebody sits at. */
const OF_THIS_COMPUTER = [
  // Its own settings, and what is on its own screen.
  /^app:/,
  /^company:(new|open|reveal|allow|isRefused)$/,
  /^docs:(attach|open)$/,
  // Its own AI apps, and the programs that speak with the books on it.
  /^api:(apps|connect\w*|addToClaude|serverStart|serverStop)$/,
  // What lets into the business's accounts elsewhere: it would cross the network for all to read.
  /^(mail:password|pay:setKey|card:connectKey)$/,
  // The files on its disk. Some of these also carry a passphrase, which would cross it as well.
  /^company:backup$/,
  /^accountant:(export|changes|inspect|review|import)$/,
  /^payroll:import/,
  /^(qb|iif|backup|cloud|drive):(?!.*\b(available|history|status|list)$)/,
]

export const needsThisComputer = (operation: string): boolean => OF_THIS_COMPUTER.some((those) => those.test(operation))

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

/** As the engine's own `handle`. Calls with the same mark are one call, which the host does once. */
export type Calling = (...call: [...Parameters<Api['handle']>, mark?: string]) => Promise<Envelope>

/**
 * Sends operations to the computer that hosts at an address, and gives that engine's own replies. An answer that was lost
 * on the way is asked for again, and a host that wakes up too late leaves the call alone.
 */
export function remoteHandle(address: string, host: Acquaintance, patienceMs = PATIENCE_MS): Calling {
  return async (name, payload, token, mark = randomUUID()) => {
    const givesUpAt = Date.now() + patienceMs
    const until = host.aheadMs === undefined ? undefined : givesUpAt + host.aheadMs
    const body = JSON.stringify({ name, payload, company: host.company, mark, until })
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
        const envelope: Envelope = await reply.json()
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
      error: `The connection to ${address} broke before it answered. Check whether your last change is there before you make it again.`,
      isUnanswered: true,
    }
  }
}
