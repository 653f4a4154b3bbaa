/** How Google is asked: what it answers is read as JSON, and a request that gets none ends in a sentence. */
import type { Host } from '../host'

const PATIENCE_MS = 120_000

/** What Google may answer. */
export interface GoogleAnswer {
  access_token?: string
  refresh_token?: string
  error?: string
  error_description?: string
  id?: string
  name?: string
  size?: string
  trashed?: boolean
  files?: { id: string; name: string; size?: string; createdTime: string }[]
}

interface GoogleReply {
  ok: boolean
  status: number
  text: string
  /** Without anything where it is no JSON. */
  answer: GoogleAnswer
}

export async function askGoogle(
  address: string,
  request: RequestInit,
  { fetch: ask = fetch }: Pick<Host, 'fetch'>,
): Promise<GoogleReply> {
  const patience = request.signal ?? AbortSignal.timeout(PATIENCE_MS)
  try {
    const reply = await ask(address, { ...request, signal: patience })
    const text = await reply.text()
    return { ok: reply.ok, status: reply.status, text, answer: parsed(text) }
  } catch (error) {
    if (patience.aborted) throw new Error('Google did not answer in time. Try again in a minute.')
    const { cause, message } = error as Error
    throw new Error(`Google could not be reached: ${cause instanceof Error ? cause.message : message}.`)
  }
}

function parsed(text: string): GoogleAnswer {
  try {
    return Object(JSON.parse(text))
  } catch {
    return {}
  }
}
