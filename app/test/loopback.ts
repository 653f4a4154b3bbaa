/** Local servers that stand in for services on the internet. They can also refuse requests and cut connections. */
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { buffer } from 'node:stream/consumers'

export interface Asked {
  /** For example "POST /api/bank/link". */
  route: string
  query: Record<string, string>
  headers: NodeJS.Dict<string | string[]>
  body: string
  bytes: Buffer
}

/** Thrown by a route to refuse a request. */
export class Refused extends Error {
  constructor(
    readonly status: number,
    readonly answer: object | string,
  ) {
    super(`Refused with ${status}`)
  }
}

/** The answers by route, as JSON or bytes. A "*" in a route stands for an id. */
export type Routes = Record<string, (asked: Asked, id: string) => unknown>

/** Starts a stand-in for the service at `site`. Requests made with its `fetch` go to the local server instead. */
export async function openLoopback(site: string, routes: Routes) {
  const asked: Asked[] = []
  const service = {
    asked,
    /** Errors for the next requests to a route, in place of its answer. */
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
  })
  // Otherwise the server may end a connection just when a client on a busy machine uses it again.
  server.keepAliveTimeout = 0
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  /** The address of the local server, for clients that cannot use `fetch`. */
  return { ...service, origin }
}

/** The id in a route, in place of the pattern's "*"; null when the route does not match. */
function idIn(route: string, pattern: string): string | null {
  const [before = '', after] = pattern.split('*')
  if (after === undefined) return route === pattern ? '' : null
  const id = route.slice(before.length, route.length - after.length)
  return route === before + id + after && id && !id.includes('/') ? id : null
}
