/** Sends the calls of a joined computer to its host. */
import { randomUUID } from 'node:crypto'
import { openAsBlob } from 'node:fs'
import { basename } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { Api, Envelope } from '../../api'
import { bringsFile, onlyReads } from '../../core/access/operations'
import { reasonOf } from '../../core/failures'
import type { FilesQuestion } from '../../core/host'
import { ANSWER, ANSWER_WITH_FILE, answerIn, GREETING } from './answers'
import type { SentFile } from './crossing-files'
import { urlOf } from './lan'

export const CALL_PATH = '/orvane/call'
/** Where files are uploaded that were chosen on a joined computer. */
export const FILE_PATH = '/orvane/file'
export const FILE_TYPE = 'application/octet-stream'

/** How long a call waits until its answer begins, repeated attempts included. */
const PATIENCE_MS = 30_000
/** How long a file may take on its way, to the host or with an answer. */
export const FILE_PATIENCE_MS = 300_000
const ASK_AGAIN_AFTER_MS = 500

/** Errors by which nothing has reached the host. */
const NOT_REACHED = /^(ECONNREFUSED|EHOSTUNREACH|ENETUNREACH|EHOSTDOWN|ENOTFOUND|EAI_AGAIN|UND_ERR_CONNECT_TIMEOUT)$/
/** Errors after which the host may have received the call, so that asking again brings its answer. */
const LOST = /^(ECONNRESET|EPIPE|UND_ERR_SOCKET|UND_ERR_RES_CONTENT_LENGTH_MISMATCH)$/

/** What a joined computer remembers of its host. */
export interface Acquaintance {
  /**
   * The folder of the company that the window shows. It goes with each call, so that the host refuses calls that were
   * meant for another company.
   */
  company?: string
  /** How far the host's clock is ahead of this one. */
  aheadMs?: number
}

/** The host's answer: the engine's, with files and questions for this computer. */
export type HostReply = Envelope & {
  /** Files that the call has made or opened. */
  files?: SentFile[]
  /** An address for the person's browser. */
  page?: string
  /** Files that the person has to choose before the call can be done. */
  wanted?: FilesQuestion
  /** The host's time, if by that the caller had given up before the call began, so that nothing was done. */
  tooLateAt?: number
}

/**
 * Runs an operation like the engine's `handle`. The host does calls with the same `mark` only once. `files` are the ids
 * of the uploaded files that the call needs.
 */
export type Calling = (...call: [...Parameters<Api['handle']>, mark?: string, files?: string[]]) => Promise<HostReply>

/** Makes the function that sends operations to a host. */
export function remoteHandle(address: string, host: Acquaintance, patienceMs?: number): Calling {
  const send = sending(address, host, patienceMs)
  return async (name, payload, token, mark = randomUUID(), files) => {
    const ask = () => send(name, payload, token, mark, files)
    const reply = await ask()
    if (reply.tooLateAt === undefined) return reply
    // Who really is too late gets no answer. So one of the clocks was set since the last one.
    host.aheadMs = Number(reply.tooLateAt) - Date.now()
    return ask()
  }
}

/**
 * Sends one operation. It asks again when an answer is lost, and tells the host when it gives up, so that a host that
 * wakes up later ignores the call.
 */
function sending(address: string, host: Acquaintance, patienceMs = PATIENCE_MS): Calling {
  return async (name, payload, token, mark, files) => {
    const givesUpAt = Date.now() + patienceMs
    const until = host.aheadMs === undefined ? undefined : givesUpAt + host.aheadMs
    const body = JSON.stringify({ name, payload, company: host.company, mark, until, files })
    const headers = { 'content-type': 'application/json', ...(token && { authorization: `Bearer ${token}` }) }
    const { signal, waitLonger } = patience(patienceMs)
    for (let isFirst = true; !signal.aborted; isFirst = false) {
      try {
        const reply = await fetch(urlOf(address, CALL_PATH), {
          method: 'POST',
          headers,
          body,
          redirect: 'error',
          signal,
        })
        waitLonger(FILE_PATIENCE_MS)
        host.aheadMs = Date.parse(reply.headers.get('date') ?? '') - Date.now()
        const envelope: HostReply = await answerIn(reply, bringsFile(name) ? ANSWER_WITH_FILE : ANSWER)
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
      error: `The connection to ${address} broke before it answered. ${onlyReads(name) ? 'Try again.' : 'Check whether your last change is there before you make it again.'}`,
      isUnanswered: true,
    }
  }
}

/** A signal that gives up after a time, which can be set anew. */
function patience(firstMs: number) {
  const giving = new AbortController()
  const giveUpAfter = (ms: number) => setTimeout(() => giving.abort(), ms).unref()
  let givingUp = giveUpAfter(firstMs)
  const waitLonger = (ms: number) => {
    clearTimeout(givingUp)
    givingUp = giveUpAfter(ms)
  }
  return { signal: giving.signal, waitLonger }
}

/** Uploads chosen files to the host, and gives the ids by which it knows them. */
export function sendFiles(address: string, paths: string[], token?: string | null): Promise<string[]> {
  return Promise.all(
    paths.map(async (path) => {
      const reply = await fetch(urlOf(address, `${FILE_PATH}?name=${encodeURIComponent(basename(path))}`), {
        method: 'POST',
        headers: { 'content-type': FILE_TYPE, ...(token && { authorization: `Bearer ${token}` }) },
        body: await openAsBlob(path),
        redirect: 'error',
        signal: AbortSignal.timeout(FILE_PATIENCE_MS),
      }).catch((failure) => {
        throw new Error(`${basename(path)} could not be sent to ${address}: ${reasonOf(failure)}. Try again.`)
      })
      const envelope: Envelope<string> = await answerIn(reply, GREETING)
      if (!envelope.ok) throw new Error(envelope.error)
      return envelope.data
    }),
  )
}
