/**
 * Hands a message to the business's own mail server, over an encrypted connection only. If the server does not encrypt,
 * the program hangs up before sending the password.
 */
import { once } from 'node:events'
import { connect, isIP, type Socket } from 'node:net'
import { type ConnectionOptions, connect as connectEncrypted } from 'node:tls'
import { believing, doubtIn } from '../certificates'
import { reasonOf } from '../failures'
import { Conversation } from './conversation'

const PATIENCE_MS = 20_000
/** Servers may look through a message for a long time before they accept it. */
const PATIENCE_WITH_MESSAGE_MS = 600_000
/** On this port, the connection is encrypted from the start. */
const ENCRYPTED_PORT = 465

/** The server has the whole message, and has not said whether it will deliver it. */
export class Unanswered extends Error {}

export interface Mail {
  host: string
  port?: number
  /** Whether it is encrypted from the first byte. The port tells if left out. */
  secure?: boolean
  /** Without a user name, the program does not sign in. */
  user?: string
  pass?: string
  /** The sender and the recipients that the server goes by, whatever the headers of the message say. */
  from: string
  to: string[]
  /** The whole message, its headers too. */
  message: string
  /** How long the server may be silent, in milliseconds. Once it has the message, it may be for much longer. */
  timeout?: number
  tls?: ConnectionOptions
}

/** Returns once the server has accepted the message. Nothing is tried twice. */
export async function sendMail(mail: Mail): Promise<void> {
  const to = mail.to.filter(Boolean)
  if (!mail.host) throw new Error('No mail server was given.')
  if (!to.length) throw new Error('There is nobody to send this to.')
  if (!mail.from) throw new Error('There is no address to send it from.')

  const talk = await believing(() => beginEncrypted(mail))
  // The abilities have to be asked for again: what was said before the encryption may have been changed on the way.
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
  // An IP address cannot be sent as a server name.
  const servername = isIP(host) ? undefined : host
  return begun(connectEncrypted({ ...way, host, servername, ...tls }), 'secureConnect', mail)
}

/** Waits until the connection is established. */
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

/** Greets the server, and returns its abilities, each split into words. */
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
  let isAway = false
  talk.socket.write(`${text}\r\n.\r\n`, (failure) => {
    if (failure) return
    isAway = true
    talk.socket.setTimeout(PATIENCE_WITH_MESSAGE_MS)
  })
  const reply = await talk.read().catch((failure: Error) => {
    throw isAway ? new Unanswered(failure.message) : failure
  })
  if (reply.code !== 250) talk.end(`The mail server would not take the message: ${reply.text}`)
  // The server has accepted the message, so its answer to QUIT does not matter.
  talk.socket.write('QUIT\r\n')
  talk.socket.destroySoon()
}
