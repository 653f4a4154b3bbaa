/**
 * A stand-in for the maker's service for card feeds. It has a key for each processor, and sends only movements after a
 * cursor.
 */
import { Refused, type Routes } from '../loopback'

export function cardRoutes() {
  const state = {
    keys: new Map<string, Record<string, string>>(),
    /** The movements of every processor, in order of time. */
    movements: [] as object[],
    more: {} as { balanceCents?: number; reports?: object },
  }
  const routes: Routes = {
    'POST /api/card/connect': ({ body }) => {
      const { processor, ...key } = JSON.parse(body)
      if (key.key?.startsWith('sk_')) throw new Refused(400, { error: 'That is a secret key. Make a restricted one.' })
      if (key.key === 'revoked') throw new Refused(409, { error: 'gone', code: 'KEY_REJECTED' })
      state.keys.set(processor, key)
      return { ok: true }
    },
    'GET /api/card/square/start': () => ({ url: 'https://squareup.com/oauth2/authorize' }),
    'GET /api/card/clover/start': () => ({ url: 'https://www.clover.com/oauth/v2/authorize' }),
    'GET /api/card/list': () => ({ processors: [...state.keys.keys()].map((processor) => ({ processor })) }),
    'POST /api/card/disconnect': ({ query }) => ({ ok: state.keys.delete(query.processor ?? '') }),
    'GET /api/card/sync': ({ query }) => {
      if (!state.keys.has(query.processor ?? '')) throw new Refused(409, { error: 'gone', code: 'KEY_REJECTED' })
      const movements = state.movements.slice(Number(query.after ?? 0))
      return { movements, cursor: movements.length ? String(state.movements.length) : undefined, ...state.more }
    },
  }
  return { state, routes }
}
