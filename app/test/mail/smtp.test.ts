import { once } from 'node:events'
import { type AddressInfo, createServer, type Server, type Socket } from 'node:net'
import { createSecureContext, TLSSocket } from 'node:tls'
import type { SMTPServerOptions } from 'smtp-server'
import { afterEach, expect, test } from 'vitest'
import { buildMessage, type Letter } from '../../src/core/mail/message'
import { type Mail, sendMail } from '../../src/core/mail/smtp'
import { ACCOUNT, CERTIFICATE, startMailServer } from './mail-server'

const letter: Letter = {
  from: ACCOUNT.user,
  fromName: 'Joe "Best" Pizza, Ltd.',
  to: 'ola@example.com',
  toName: 'Ola Nordmann\r\nBcc: everybody@example.com',
  subject: 'Faktura №7\nX-Evil: 1',
  text: 'Hei!\n.\n.hidden\nØl og brød',
  html: '<p>Hei!</p>',
  replyTo: 'answers@harbour.example',
  attachments: [
    { filename: 'Joe "Best" Pizza invoice 7.pdf', contentType: 'application/pdf', content: Buffer.alloc(100_000, 7) },
    { filename: 'Счёт.pdf', contentType: 'application/pdf', content: Buffer.from('%PDF') },
  ],
}

const mailTo = (port: number, more: Partial<Mail> = {}): Mail => ({
  host: 'localhost',
  port,
  ...ACCOUNT,
  from: ACCOUNT.user,
  to: ['ola@example.com'],
  message: buildMessage(letter),
  tls: { ca: CERTIFICATE },
  timeout: 2000,
  ...more,
})

test.each<[string, SMTPServerOptions]>([
  ['turns encrypted', {}],
  ['is encrypted from the first byte', { secure: true }],
  ['takes no other way to sign in than PLAIN', { authMethods: ['PLAIN'] }],
])('a message arrives whole at a server that %s', async (_, options) => {
  const server = await startMailServer(options)
  await sendMail(mailTo(server.port, { secure: options.secure, to: ['ola@example.com', '', 'copy@example.com'] }))
  await server.stop()
  const [{ mail, from, to } = { mail: undefined, from: '', to: [] as string[] }] = server.received
  expect([from, to]).toEqual([ACCOUNT.user, ['ola@example.com', 'copy@example.com']])
  expect(mail?.from?.value).toEqual([{ name: 'Joe "Best" Pizza, Ltd.', address: ACCOUNT.user }])
  expect(mail?.to).toMatchObject({
    value: [{ name: 'Ola Nordmann Bcc: everybody@example.com', address: 'ola@example.com' }],
  })
  expect(mail).toMatchObject({
    subject: 'Faktura №7 X-Evil: 1',
    text: 'Hei!\n.\n.hidden\nØl og brød',
    html: '<p>Hei!</p>',
    replyTo: { value: [{ address: 'answers@harbour.example' }] },
    attachments: [
      { filename: 'Joe "Best" Pizza invoice 7.pdf', contentType: 'application/pdf', size: 100_000 },
      { filename: 'Счёт.pdf', content: Buffer.from('%PDF') },
    ],
  })
  expect([mail?.headers.has('bcc'), mail?.headers.has('x-evil')]).toEqual([false, false])
})

test('a server that looks through a message for long is waited for', async () => {
  const server = await startMailServer({
    onData: (stream, _, done) => void stream.on('end', () => setTimeout(done, 900)).resume(),
  })
  await sendMail(mailTo(server.port, { timeout: 300 }))
  await server.stop()
})

test('a plain message is text alone', () => {
  const message = buildMessage({ from: 'a@b.example', to: 'c@d.example', subject: 'Hei', text: 'Hei' }, new Date(0))
  expect(message.split('\r\n')).toEqual([
    ...['From: a@b.example', 'To: c@d.example', 'Subject: Hei', 'Date: Thu, 01 Jan 1970 00:00:00 GMT'],
    ...[expect.stringMatching(/^Message-ID: <.+@.+>$/), 'MIME-Version: 1.0'],
    ...['Content-Type: text/plain; charset=UTF-8', 'Content-Transfer-Encoding: base64', '', 'SGVp'],
  ])
})

test.each<[string, Partial<Mail>, SMTPServerOptions, string]>([
  [
    'whose certificate nobody vouches for',
    { tls: {} },
    {},
    'does not believe its certificate (self-signed certificate)',
  ],
  ['that goes by another name', { host: '127.0.0.1' }, {}, "IP: 127.0.0.1 is not in the cert's list"],
  [
    'that does not know the password',
    { pass: 'Sesame-4711' },
    {},
    'refused after the credentials were sent: 535 Who are you?',
  ],
  [
    'that refuses the second of two people',
    { to: ['a@b.example', 'nobody@b.example'] },
    { onRcptTo: ({ address }, _, done) => done(address.startsWith('nobody') ? new Error('No such person') : null) },
    'The mail server refused after "RCPT TO:<nobody@b.example>": 550 No such person',
  ],
  [
    'that will not take it',
    {},
    { onData: (stream, _, done) => void stream.on('end', () => done(new Error('Spam'))).resume() },
    'The mail server would not take the message: 450 Spam',
  ],
  [
    'that is told more than an address',
    { to: ['a@b.example>\r\nDATA'] },
    {},
    'An email address cannot have a line break in it.',
  ],
])('a server %s', async (_, mail, options, refusal) => {
  const server = await startMailServer(options)
  const failure = await sendMail(mailTo(server.port, mail)).catch((error: Error) => error.message)
  await server.stop()
  expect(failure).toContain(refusal)
  expect(failure).not.toContain(Buffer.from('Sesame-4711').toString('base64'))
  expect(server.received).toEqual([])
})

let plain: Server
let heard: string
afterEach(() => plain?.close())

/** Starts a server whose answers come from `talk`, and returns its port. What it receives is added to `heard`. */
async function serverSaying(talk: (socket: Socket) => unknown): Promise<number> {
  heard = ''
  plain = createServer((socket) => {
    socket
      .on('error', () => {})
      .on('data', (piece) => {
        heard += piece
      })
    talk(socket)
  }).listen(0, '127.0.0.1')
  await once(plain, 'listening')
  return (plain.address() as AddressInfo).port
}

/** Greets with the first reply, and answers each command with the next one. */
const answering =
  (...replies: string[]) =>
  (socket: Socket) => {
    const next = () => socket.write(replies.shift() ?? '')
    next()
    socket.on('data', next)
  }

test.each<[string, (socket: Socket) => unknown, string]>([
  [
    'will not encrypt',
    answering('220 hi\r\n', '250-mx\r\n250 AUTH LOGIN\r\n'),
    'localhost will not encrypt this connection',
  ],
  ['says nothing', () => {}, 'The mail server stopped answering.'],
  ['sends it away', (socket) => socket.end('554 Not today\r\n'), 'The mail server did not greet us: 554 Not today'],
  ['hangs up', (socket) => socket.end(), 'The mail server closed the connection.'],
  [
    'never ends its answer',
    (socket) => socket.write('220-hi\r\n'.repeat(20_000)),
    "The mail server's answer has no end.",
  ],
  [
    'greets line by line',
    (socket) => {
      const greeting = setInterval(() => socket.write('220-hi\r\n'), 50)
      socket.on('close', () => clearInterval(greeting))
    },
    "The mail server's answer has no end.",
  ],
])('no password is sent to a server that %s', async (_, talk, refusal) => {
  const port = await serverSaying(talk)
  await expect(sendMail(mailTo(port, { timeout: 300 }))).rejects.toThrow(refusal)
  expect(heard).not.toContain('AUTH')
})

test('what was said before the connection was encrypted counts for nothing after it', async () => {
  const encrypted: string[] = []
  const port = await serverSaying((socket) => {
    socket.write('220 smtpauth.example\r\n')
    const listen = (piece: Buffer) => {
      // The list of what the server can do arrives in two pieces, with STARTTLS at the end.
      if (String(piece).startsWith('EHLO')) {
        socket.write('250-smtpauth.example\r\n250-SI')
        setTimeout(() => socket.write('ZE 9\r\n250-AUTH PLAIN LOGIN\r\n250 STARTTLS\r\n'), 20)
        return
      }
      socket.off('data', listen)
      // An attacker adds answers to later commands before the encryption begins. They must be ignored.
      socket.write('220\r\n250-evil\r\n250 AUTH PLAIN LOGIN\r\n')
      const secureContext = createSecureContext({ key: CERTIFICATE, cert: CERTIFICATE })
      const inner = new TLSSocket(socket, { isServer: true, secureContext })
      inner
        .on('error', () => {})
        .on('data', (command) => {
          encrypted.push(String(command).trim())
          inner.write('250-smtpauth.example\r\n250 AUTH CRAM-MD5\r\n')
        })
    }
    socket.on('data', listen)
  })
  await expect(sendMail(mailTo(port))).rejects.toThrow('localhost did not offer a way to sign in')
  expect(encrypted).toEqual(['EHLO localhost'])
})
