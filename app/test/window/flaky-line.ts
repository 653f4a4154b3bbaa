/** A line to a host that can lose answers: what was asked for is done, and whoever asked never learns of it. */
import { createServer, request } from 'node:http'
import type { AddressInfo } from 'node:net'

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
  await new Promise((resolve) => server.once('listening', resolve))
  line.address = `127.0.0.1:${(server.address() as AddressInfo).port}`
  return line
}
