/** Sends requests to servers. None waits for ever, and no error message contains a secret. */
import { believing } from '../certificates'
import { reasonOf } from '../failures'
import type { Host } from '../host'
import { typedPartOf } from '../input'
import { ONLY_RESTORED } from '../ledger/storage/restored-copy'

const PATIENCE_MS = 60_000
/** The size of the largest backup that the maker's services store. */
const ANSWER_MAX_BYTES = 90 * 2 ** 20

export interface Reached {
  status: number
  headers: Headers
  bytes: Buffer
}

interface Way {
  host: Pick<Host, 'fetch'>
  /** The server's name for messages, such as "the backup service". */
  who: string
  /** The secret that the request carries, so that it can be removed from messages. */
  secret: string
  /** How long the complete answer may take. */
  patienceMs?: number
}

export async function reach(address: string, request: RequestInit, way: Way): Promise<Reached> {
  const { host, who, secret, patienceMs = PATIENCE_MS } = way
  const signal = AbortSignal.timeout(patienceMs)
  try {
    // Redirects are not followed, since the other address would receive the secret too.
    const reply = await believing(() => (host.fetch ?? fetch)(address, { ...request, redirect: 'manual', signal }))
    return { status: reply.status, headers: reply.headers, bytes: await bytesOf(reply) }
  } catch (error) {
    if ((error as Error).message === ONLY_RESTORED) throw error
    const reason = signal.aborted ? 'it did not answer in time' : withoutSecret(reasonOf(error as Error), secret)
    throw new Error(`Could not reach ${who}: ${reason}.`)
  }
}

/** Reads an answer, and fails when it is longer than allowed. */
export async function bytesOf({ body }: Response, mostBytes = ANSWER_MAX_BYTES): Promise<Buffer> {
  const parts: Uint8Array[] = []
  let length = 0
  for await (const part of body ?? []) {
    length += part.length
    if (length > mostBytes) throw new Error('its answer has no end')
    parts.push(part)
  }
  return Buffer.concat(parts)
}

/** The error for an answer that is not what was asked for. */
export const unreadable = (who: string): Error =>
  new Error(`${who} gave an answer that cannot be read. Try again in a minute.`)

/** A list from a server, with only records in it: any other member becomes an empty one. */
export function listIn<Member>(sent: Member[] | null | undefined, who: string): Member[] {
  const members: unknown = sent ?? []
  if (!Array.isArray(members)) throw unreadable(who)
  return members.map((member) => Object(member))
}

const TEXT_MAX = 1000

/** A text from a server, shortened to a readable length; empty for anything else. */
export const textIn = (sent: unknown): string =>
  typeof sent === 'string' || typeof sent === 'number' ? typedPartOf(String(sent).slice(0, TEXT_MAX)).trim() : ''

/** Removes a secret from a message: a server may repeat it, and Node quotes headers that it cannot send. */
export const withoutSecret = (text: string, secret: string): string => (secret ? text.replaceAll(secret, '…') : text)
