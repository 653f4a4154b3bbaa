/**
 * Hands a message to the business's own mail server. Nothing goes over a connection that others could listen to: a server
 * that will not encrypt is left before it has heard a password.
 */
import { once } from 'node:events'
import { connect, isIP, type Socket } from 'node:net'
import { type ConnectionOptions, connect as connectEncrypted } from 'node:tls'
import { believing, doubtIn } from '../certificates'
import { reasonOf } from '../failures'
import { Conversation } from './conversation'

const PATIENCE_MS = 20_000
/** Where a server listens that wants to hear nothing plain at all. */
const ENCRYPTED_PORT = 465

export interface Mail {
  host: string
  port?: number
  /** Whether it is encrypted from the first byte. The port tells if left out. */
  secure?: boolean
  /** Nobody signs in without a name. */
  user?: string
  pass?: string
  /** Where the server takes it from and to, whatever the message itself says. */
  from: string
  to: string[]
  /** The whole message, its headers too. */
  message: string
  /** How long the server may keep silent. */
  timeout?: number
  tls?: ConnectionOptions
}

/** Comes back once the server has taken the message, and tries nothing twice. */
export async function sendMail(mail: Mail): Promise<void> {
  const to = mail.to.filter(Boolean)
  if (!mail.host) throw new Error('No mail server was given.')
  if (!to.length) throw new Error('There is nobody to send this to.')
  if (!mail.from) throw new Error('There is no address to send it from.')

  const talk = await believing(() => beginEncrypted(mail))
  // What a server could do before it was encrypted may have been somebody else's word.
  const abilities = await introduce(talk)
  if (mail.user) await signIn(talk, abilities, mail)
  await talk.say(`MAIL FROM:<${mail.from}>`)
  for (const address of to) await talk.say(`RCPT TO:<${address}>`, [250, 251])
  await handOver(talk, mail.message)
}

async function beginEncrypted(mail: Mail): Promise<Conversation> {
  const { host, port = 587, secure = port === ENCRYPTED_PORT } = mail
  const talk = secure ? await encrypted({ port }, mail) : await begun(connect({ host, port }), 'connect', mail)
  const greeting = await talk.read()
  if (greeting.code !== 220) talk.end(`The mail server did not greet us: ${greeting.text}`)
  if (secure) return talk
  const abilities = await introduce(talk)
  if (!abilities.some(([first]) => first === 'STARTTLS')) {
    talk.end(
      `${host} will not encrypt this connection, and this program will not send your mail password over a plain one. Check the server and port: 587 or 465 is usually right.`,
    )
  }
  await talk.say('STARTTLS', [220])
  return encrypted({ socket: talk.leave() }, mail)
}

const encrypted = (way: { port: number } | { socket: Socket }, mail: Mail): Promise<Conversation> => {
  const { host, tls } = mail
  // An address that is all numbers is no name that a server could go by.
  const servername = isIP(host) ? undefined : host
  return begun(connectEncrypted({ ...way, host, servername, ...tls }), 'secureConnect', mail)
}

/** Waits until the connection stands. */
async function begun(socket: Socket, event: string, { host, timeout = PATIENCE_MS }: Mail): Promise<Conversation> {
  const talk = new Conversation(socket, timeout)
  try {
    await once(socket, event)
    return talk
  } catch (error) {
    const { message, code } = error as NodeJS.ErrnoException
    const sentence = doubtIn(error)
      ? `${reasonOf(error as Error)}. Check the server's name, and whether a virus scanner reads your mail: it has to leave that to this program.`
      : `${message || code}. Check the server and port.`
    throw new Error(`Could not connect to ${host}: ${sentence}`, { cause: error })
  }
}

/** Gives what the server can do, each ability by its words, without the line in which it greets. */
async function introduce(talk: Conversation): Promise<string[][]> {
  const { lines } = await talk.say('EHLO localhost')
  return lines.slice(1).map((line) => line.slice(4).toUpperCase().split(/[ =]+/))
}

async function signIn(talk: Conversation, abilities: string[][], { host, user = '', pass = '' }: Mail): Promise<void> {
  const ways = abilities.find(([first]) => first === 'AUTH') ?? []
  const isSecret = true
  if (ways.includes('LOGIN')) {
    await talk.say('AUTH LOGIN', [334])
    await talk.say(base64(user), [334], { isSecret })
    await talk.say(base64(pass), [235], { isSecret })
  } else if (ways.includes('PLAIN')) {
    await talk.say(`AUTH PLAIN ${base64(`\0${user}\0${pass}`)}`, [235], { isSecret })
  } else talk.end(`${host} did not offer a way to sign in that this program understands.`)
}

const base64 = (text: string): string => Buffer.from(text).toString('base64')

async function handOver(talk: Conversation, message: string): Promise<void> {
  await talk.say('DATA', [354])
  // A full stop alone on its line would end the message there, so each line that begins with one gets another.
  const text = `\r\n${message.replace(/\r?\n/g, '\r\n')}`.replaceAll('\r\n.', '\r\n..').slice(2)
  talk.socket.write(`${text}\r\n.\r\n`)
  const reply = await talk.read()
  if (reply.code !== 250) talk.end(`The mail server would not take the message: ${reply.text}`)
  // It has the message by now, however it takes the goodbye.
  talk.socket.write('QUIT\r\n')
  talk.socket.destroySoon()
}
