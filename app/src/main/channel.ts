/**
 * The page's one request channel. It holds what the page must never hold: the session of whoever is signed in on this
 * computer.
 */
import type { Api, Envelope } from '../api'

export type Answering = (name: string, payload?: object | null) => Promise<Envelope>

export function requestChannel(api: Pick<Api, 'handle'>): Answering {
  let session: string | null = null

  return async (name, payload) => {
    const asksOfSession = name === 'users:signOut' || name === 'users:whoAmI'
    const reply = await api.handle(name, asksOfSession ? { ...payload, token: session } : payload, session)
    if (!reply.ok) return reply

    if (name === 'users:signIn') {
      const { token, user } = reply.data as { token: string; user: object }
      session = token
      return { ok: true, data: { user } }
    }
    if (name === 'users:signOut') session = null
    // Another company has other people in it. A cancelled dialog answers null and changes nothing.
    if (reply.data && (name === 'company:open' || name === 'company:new')) session = null
    return reply
  }
}
