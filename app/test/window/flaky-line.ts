/** A connection to a host that can lose answers: the host does what was asked, but the caller never hears of it. */
import { once } from 'node:events'
import { createServer, request } from 'node:http'
import type { AddressInfo } from 'node:net'

/** A port that is free at the moment. */
export async function freePort(): Promise<number> {
  const server = createServer().listen(0, '127.0.0.1')
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  server.close()
  await once(server, 'close')
  return port
}

export async function flakyLine(port: number) {
  const line = { address: '', isLosing: false, close: () => server.close() }
  const server = createServer((asked, answer) => {
    const { url, method, headers } = asked
    const passed = request({ host: '127.0.0.1', port, path: url, method, headers }, (reply) => {
      if (line.isLosing) {
        reply.resume().once('end', () => answer.end('{}'))
        return
      }
      answer.writeHead(reply.statusCode ?? 500, reply.headers)
      reply.pipe(answer)
    })
    passed.on('error', () => answer.destroy())
    asked.pipe(passed)
  }).listen(0, '127.0.0.1')
  await once(server, 'listening')
  line.address = `127.0.0.1:${(server.address() as AddressInfo).port}`
  return line
}
