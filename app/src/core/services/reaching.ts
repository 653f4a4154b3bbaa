/** Reaches a server over the network. None keeps the program waiting for ever, and no sentence repeats a secret. */
import { believing } from '../certificates'
import { reasonOf } from '../failures'
import type { Host } from '../host'
import { typedPartOf } from '../input'

const PATIENCE_MS = 60_000
/** As much as the largest backup that the maker's services keep. */
const ANSWER_MAX_BYTES = 90 * 2 ** 20

export interface Reached {
  status: number
  headers: Headers
  bytes: Buffer
}

export interface Way {
  host: Pick<Host, 'fetch'>
  /** Whom the person knows that they wait for: "the backup service". */
  who: string
  /** What proves to it who asks. */
  secret: string
  /** How long it may take until the answer is complete. */
  patienceMs?: number
}

export async function reach(address: string, request: RequestInit, way: Way): Promise<Reached> {
  const { host, who, secret, patienceMs = PATIENCE_MS } = way
  const signal = AbortSignal.timeout(patienceMs)
  try {
    // Another address would get the secret too.
    const reply = await believing(() => (host.fetch ?? fetch)(address, { ...request, redirect: 'manual', signal }))
    return { status: reply.status, headers: reply.headers, bytes: await bytesOf(reply) }
  } catch (error) {
    const reason = signal.aborted ? 'it did not answer in time' : withoutSecret(reasonOf(error as Error), secret)
    throw new Error(`Could not reach ${who}: ${reason}.`)
  }
}

/** Reads an answer that ends. */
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

/** The failure of whoever answered something else than was asked for. */
export const unreadable = (who: string): Error =>
  new Error(`${who} gave an answer that cannot be read. Try again in a minute.`)

/** A list as a server has sent it. A member that is no record lacks every field. */
export function listIn<Member>(sent: Member[] | null | undefined, who: string): Member[] {
  const members: unknown = sent ?? []
  if (!Array.isArray(members)) throw unreadable(who)
  return members.map((member) => Object(member))
}

const TEXT_MAX = 1000

/** A text as a server has sent it, as much of it as anybody reads; empty for anything else. */
export const textIn = (sent: unknown): string =>
  typeof sent === 'string' || typeof sent === 'number' ? typedPartOf(String(sent).slice(0, TEXT_MAX)).trim() : ''

/** A server may repeat the secret, and the platform quotes a header that it cannot send. */
export const withoutSecret = (text: string, secret: string): string => (secret ? text.replaceAll(secret, '…') : text)
