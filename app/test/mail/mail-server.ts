/** A real mail server that keeps the messages which it receives. */
import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { type ParsedMail, simpleParser } from 'mailparser'
import { SMTPServer, type SMTPServerOptions } from 'smtp-server'

/** A certificate for "localhost", only for tests. */
export const CERTIFICATE = readFileSync(join(import.meta.dirname, 'localhost.pem'), 'utf8')
export const ACCOUNT = { user: 'books@harbour.example', pass: 'Sésame ouvre-toi' }

export interface Received {
  mail: ParsedMail
  from: string
  to: string[]
}

export async function startMailServer(options: SMTPServerOptions = {}) {
  const received: Received[] = []
  const server = new SMTPServer({
    key: CERTIFICATE,
    cert: CERTIFICATE,
    authMethods: ['PLAIN', 'LOGIN'],
    onAuth({ username, password }, _, done) {
      if (username === ACCOUNT.user && password === ACCOUNT.pass) done(null, { user: username })
      else done(new Error('Who are you?'))
    },
    async onData(stream, { envelope }, done) {
      const mail = await simpleParser(stream)
      const { mailFrom, rcptTo } = envelope
      received.push({ mail, from: mailFrom ? mailFrom.address : '', to: rcptTo.map(({ address }) => address) })
      done()
    },
    ...options,
  })
  server.on('error', () => {})
  const listening = server.listen(0, '127.0.0.1')
  await once(listening, 'listening')
  return {
    received,
    port: (listening.address() as AddressInfo).port,
    /** Breaks off every conversation. */
    hangUp: () => server.connections.forEach(({ _socket }) => void _socket.destroy()),
    stop: () => new Promise<void>((stopped) => server.close(stopped)),
  }
}
