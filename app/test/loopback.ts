/** Servers on this machine that stand for services on the internet: they keep state, refuse, and cut the line. */
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { buffer } from 'node:stream/consumers'

export interface Asked {
  /** "POST /api/bank/link". */
  route: string
  query: Record<string, string>
  headers: NodeJS.Dict<string | string[]>
  body: string
  bytes: Buffer
}

/** What a service says no with. */
export class Refused extends Error {
  constructor(
    readonly status: number,
    readonly answer: object | string,
  ) {
    super(`Refused with ${status}`)
  }
}

/** Gives what is answered as JSON, or bytes. A route may hold what varies, such as "*" for an id. */
export type Routes = Record<string, (asked: Asked, id: string) => unknown>

/** Opens a service at a web address, as far as whoever asks through its `fetch` can tell. */
export async function openLoopback(site: string, routes: Routes) {
  const asked: Asked[] = []
  const service = {
    asked,
    /** Befalls the next requests that go to this route, in place of its answer. */
    trouble: new Map<string, Refused | 'cut'>(),
    fetch: ((address, options) => fetch(String(address).replace(site, origin), options)) as typeof fetch,
    close() {
      server.closeAllConnections()
      server.close()
    },
  }

  const server = createServer(async (request, reply) => {
    const { pathname, searchParams } = new URL(request.url ?? '', site)
    const route = `${request.method} ${pathname}`
    const { headers } = request
    const bytes = await buffer(request)
    const question = { route, query: Object.fromEntries(searchParams), headers, body: String(bytes), bytes }
    asked.push(question)
    const trouble = service.trouble.get(route)
    if (trouble === 'cut') return void request.socket.destroy()
    try {
      if (trouble) throw trouble
      const [id = ''] = Object.keys(routes).filter((pattern) => idIn(route, pattern) !== null)
      const answer = routes[id]?.(question, idIn(route, id) ?? '')
      if (answer === undefined) throw new Refused(404, { error: `There is no ${route}.` })
      reply.end(answer instanceof Uint8Array ? answer : JSON.stringify(answer))
    } catch (refusal) {
      const { status, answer } = refusal instanceof Refused ? refusal : { status: 500, answer: String(refusal) }
      reply.writeHead(status).end(typeof answer === 'string' ? answer : JSON.stringify(answer))
    }
  }).listen(0, '127.0.0.1')
  await once(server, 'listening')
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  /** Where it really is, for a client that cannot be told otherwise. */
  return { ...service, origin }
}

/** What stands for the star of a pattern; null when the route does not fit it. */
function idIn(route: string, pattern: string): string | null {
  const [before = '', after] = pattern.split('*')
  if (after === undefined) return route === pattern ? '' : null
  const id = route.slice(before.length, route.length - after.length)
  return route === before + id + after && id && !id.includes('/') ? id : null
}
