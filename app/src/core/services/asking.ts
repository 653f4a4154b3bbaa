/**
 * Asks the maker's services, at the address that the company has set. Every room asks through here, so the credential goes
 * to that address alone, is in no sentence that anybody reads, and no answer keeps the program waiting for ever.
 */
import type { Host } from '../host'
import type { Books } from '../ledger/books'
import { cloudSettings } from './settings'

const PATIENCE_MS = 60_000
/** As much as the largest backup that the services keep. */
const ANSWER_MAX_BYTES = 90 * 2 ** 20

export interface ServiceRequest {
  /** Such as "/api/bank/sync". */
  path: string
  query?: Record<string, string>
  method?: 'GET' | 'POST'
  headers?: Record<string, string>
  /** Bytes go as they are, anything else as JSON. */
  body?: object
  /** What people call the service that is asked, such as "backup service". */
  service?: string
  /** How long it may take until the answer is complete. */
  patienceMs?: number
}

/** Who asks. Only the door knows it, and no payload can say it. */
export interface Installation {
  host: Pick<Host, 'serviceCredential' | 'fetch'>
  installationId: string
}

/** A refusal by the service, in its own words where it has any. */
export class ServiceRefusal extends Error {
  constructor(
    message: string,
    readonly status: number,
    readonly code: string | null,
  ) {
    super(message)
  }
}

/** Gives what the service answers as JSON, or null when it only says yes. */
export async function askService<Answer>(db: Books, request: ServiceRequest, by: Installation): Promise<Answer> {
  const { bytes } = await fetchFromService(db, request, by)
  const answer = bytes.length > 0 ? parsed(bytes.toString()) : null
  if (answer !== undefined) return answer as Answer
  throw new Error(`The ${request.service ?? 'service'} gave an answer that cannot be read. Try again in a minute.`)
}

interface ServiceAnswer {
  status: number
  headers: Headers
  bytes: Buffer
}

/** Gives the bytes that the service answers, such as those of a sealed backup. */
export async function fetchFromService(db: Books, request: ServiceRequest, by: Installation): Promise<ServiceAnswer> {
  const { service = 'service' } = request
  const { endpoint } = cloudSettings(db)
  if (!endpoint) throw new Error(`No ${service} address is set.`)

  const patience = AbortSignal.timeout(request.patienceMs ?? PATIENCE_MS)
  const answer = await send(endpoint, request, by, patience).catch((error: Error) => {
    const reason = patience.aborted ? 'it did not answer in time' : withoutCredential(reasonOf(error), by)
    throw new Error(`Could not reach the ${service}: ${reason}.`)
  })
  // Whoever asked would write what it says into books that are gone.
  if (!db.open) throw new Error(`The company was closed before the ${service} answered. Open it and try again.`)
  if (answer.status >= 200 && answer.status < 300) return answer

  const { error, code } = Object(parsed(withoutCredential(answer.bytes.toString(), by)))
  const sentence = error && typeof error === 'string' ? error : `The ${service} answered ${answer.status}.`
  throw new ServiceRefusal(sentence, answer.status, typeof code === 'string' ? code : null)
}

/** Sends the request and waits for the whole answer, whatever it says. */
async function send(
  endpoint: string,
  { path, query, method = 'GET', headers, body }: ServiceRequest,
  by: Installation,
  signal: AbortSignal,
): Promise<ServiceAnswer> {
  const isBytes = body instanceof Uint8Array
  const reply = await (by.host.fetch ?? fetch)(`${endpoint}${path}${query ? `?${new URLSearchParams(query)}` : ''}`, {
    method,
    headers: {
      authorization: `Bearer ${credentialOf(by)}`,
      ...(by.installationId && { 'x-vx-install': by.installationId }),
      ...(body && { 'content-type': isBytes ? 'application/octet-stream' : 'application/json' }),
      ...headers,
    },
    body: isBytes ? (body as BodyInit) : body && JSON.stringify(body),
    // Another address would get the credential too.
    redirect: 'manual',
    signal,
  })
  return { status: reply.status, headers: reply.headers, bytes: await bytesOf(reply) }
}

async function bytesOf({ body }: Response): Promise<Buffer> {
  const parts: Uint8Array[] = []
  let length = 0
  for await (const part of body ?? []) {
    length += part.length
    if (length > ANSWER_MAX_BYTES) throw new Error('its answer has no end')
    parts.push(part)
  }
  return Buffer.concat(parts)
}

const credentialOf = ({ host }: Installation): string => host.serviceCredential?.trim() ?? ''

/** A service may repeat the credential, and the platform quotes a header that it cannot send. */
function withoutCredential(text: string, by: Installation): string {
  const credential = credentialOf(by)
  return credential ? text.replaceAll(credential, '…') : text
}

/** Why nothing came back. The platform's own "fetch failed" hides the cause behind it. */
const reasonOf = ({ cause, message }: Error): string =>
  (cause instanceof Error ? cause.message : message) || 'the connection failed'

function parsed(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}
