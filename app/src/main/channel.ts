/**
 * The page's one request channel. It holds what the page must never hold: the session of whoever is signed in on this
 * computer.
 */
import type { Envelope } from '../api'
import type { Office } from './office'

export type Answering = (name: string, payload?: object | null) => Promise<Envelope>

export function requestChannel({ machine, operations, callEngine }: Omit<Office, 'stopHosting'>): Answering {
  const hostOperations = new Map<string, (payload: object) => unknown>(Object.entries(operations))
  let session: string | null = null

  /** What the main process knows better than the page: whose session it is, and on which computer. */
  const completed = (name: string, payload?: object | null) => {
    if (name === 'users:signOut' || name === 'users:whoAmI') return { ...payload, token: session }
    return name === 'users:signIn' ? { ...payload, device: machine } : payload
  }

  return async (name, payload) => {
    const hostOperation = hostOperations.get(name)
    if (hostOperation) {
      const reply = await outcome(() => hostOperation(payload ?? {}))
      if (reply.ok && (name === 'host:join' || name === 'host:leave')) session = null
      return reply
    }

    const reply = await callEngine(name, completed(name, payload), session)
    // Also when the host could not be told: whoever sits down next must not go on as the person who left.
    if (name === 'users:signOut') session = null
    if (!reply.ok) return reply
    if (name === 'users:signIn') {
      const { token, user } = reply.data as { token: string; user: object }
      session = token
      return { ok: true, data: { user } }
    }
    // Another company has other people in it. A cancelled dialog answers null and changes nothing.
    if (reply.data && (name === 'company:open' || name === 'company:new')) session = null
    return reply
  }
}

async function outcome(work: () => unknown): Promise<Envelope> {
  try {
    return { ok: true, data: await work() }
  } catch (error) {
    return { ok: false, error: (error as Error).message }
  }
}
