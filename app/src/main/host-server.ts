/**
 * Lets other computers of the office work in the books that are open here. Every call passes the same door as this
 * computer's own, with the caller's own session.
 */
import { once } from 'node:events'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { Socket } from 'node:net'
import { text } from 'node:stream/consumers'
import type { Api, Envelope } from '../api'
import { type GuestCall, type GuestDoor, guestDoor, isKnown, refusal } from './guest-door'
import { CALL_PATH } from './remote-calls'

const REQUEST_MAX_BYTES = 4 * 1024 * 1024
/** Room enough to sign in. */
const STRANGERS_REQUEST_MAX_BYTES = 16 * 1024
const HEADERS_WITHIN_MS = 10_000
const REQUEST_WITHIN_MS = 30_000
const UNHEARD_MAX = 200
const LAST_ANSWERS_WITHIN_MS = 2000

export interface Hosting {
  api: Pick<Api, 'handle' | 'companyDir'>
  /** This computer's name. */
  name: string
  port: number
}

export interface HostServer {
  port: number
  /** The folder of the company that is hosted: the one that was open when it began. */
  company: string | null
  stop(): Promise<void>
}

export async function startHost({ api, name, port }: Hosting): Promise<HostServer> {
  const limits = {
    headersTimeout: HEADERS_WITHIN_MS,
    requestTimeout: REQUEST_WITHIN_MS,
    connectionsCheckingInterval: 1000,
  }
  const company = api.companyDir
  const door = guestDoor(api, company)
  /** The connections whose request has not come whole yet, the longest-waiting first. */
  const unheard = new Set<Socket>()
  const server = createServer(limits, async (request, response) => {
    request.once('end', () => unheard.delete(request.socket))
    // Nothing is left to reuse: a call on a connection that is just being closed could be lost halfway.
    response.setHeader('connection', 'close')
    if (request.method === 'GET' && request.url === '/orvane') return send(response, 200, { orvane: true, name })
    try {
      const { status, reply } = await answer(request, api, door)
      send(response, status, reply)
    } catch {
      // The caller hung up, or sent what is no call at all.
      send(response, 400, refusal('That is no call of this program.'))
    }
  })
  server.on('connection', (socket) => {
    unheard.add(socket)
    socket.once('close', () => unheard.delete(socket))
    // However many only hold the line, whoever has something to say gets through.
    const [longestWaiting] = unheard
    if (unheard.size > UNHEARD_MAX) longestWaiting?.destroy()
  })
  try {
    // The addresses that are given out are all of this kind, and the other kind is often reachable from outside.
    server.listen(port, '0.0.0.0')
    await once(server, 'listening')
  } catch (error) {
    throw new Error(startFailure(port, error as NodeJS.ErrnoException))
  }
  return {
    port: (server.address() as { port: number }).port,
    company,
    async stop() {
      const stopped = once(server, 'close')
      server.close()
      const impatience = setTimeout(() => server.closeAllConnections(), LAST_ANSWERS_WITHIN_MS)
      await stopped
      clearTimeout(impatience)
    },
  }
}

async function answer(
  request: IncomingMessage,
  api: Hosting['api'],
  door: GuestDoor,
): Promise<{ status: number; reply: Envelope }> {
  const { headers, method, url, socket } = request
  if (method !== 'POST' || url !== CALL_PATH) return { status: 404, reply: refusal('There is nothing here.') }
  // A browser names the page that sends a request; this program has none. So no web page can reach the books.
  if (headers.origin !== undefined || headers['content-type'] !== 'application/json') {
    return { status: 403, reply: refusal('Only Orvane Viziv may work in these books.') }
  }
  const token = headers.authorization?.replace('Bearer ', '')
  const bytes = Number(headers['content-length'])
  if (!(bytes <= STRANGERS_REQUEST_MAX_BYTES || (bytes <= REQUEST_MAX_BYTES && (await isKnown(api, token))))) {
    return { status: 413, reply: refusal('That is too much to send to another computer at once.') }
  }
  const call: GuestCall = JSON.parse(await text(request))
  if (typeof call.name !== 'string' || typeof (call.payload ?? {}) !== 'object') throw new TypeError('No call')
  return { status: 200, reply: await door({ address: socket.remoteAddress ?? '', token }, call) }
}

function send(response: ServerResponse, status: number, reply: object): void {
  const body = JSON.stringify(reply)
  response.writeHead(status, { 'content-type': 'application/json' })
  response.end(body)
}

function startFailure(port: number, { code, message }: NodeJS.ErrnoException): string {
  if (code === 'EADDRINUSE') return `Port ${port} is taken by another program on this computer. Choose another one.`
  if (code === 'EACCES') return `This computer lets no program use port ${port}. Choose another one.`
  if (code === 'ERR_SOCKET_BAD_PORT') return 'A port is a number from 1 to 65535.'
  return `Hosting could not start: ${message}`
}
