/** A conversation with a mail server: one command, then its reply. */
import type { Socket } from 'node:net'

/** No mail server's reply is as long. */
const REPLY_MAX = 100_000
/** A server that says something now and then may still never come to an end. */
const PATIENCES_FOR_REPLY = 3

const ENDLESS = "The mail server's answer has no end."

export interface Reply {
  code: number
  lines: string[]
  /** Its lines, as a refusal quotes them. */
  text: string
}

export class Conversation {
  #received = ''
  #ended: Error | null = null
  #stir = () => {}
  /** Runs while a reply has begun and not ended. */
  #patience: NodeJS.Timeout | undefined
  readonly #decoder = new TextDecoder()

  /** However far they have come, a server that does nothing for so long has stopped answering. */
  constructor(
    readonly socket: Socket,
    readonly patienceMs: number,
  ) {
    socket.setTimeout(patienceMs, () => socket.destroy(new Error('The mail server stopped answering.')))
    socket.on('data', this.#hear)
    socket.on('error', this.#close)
    socket.on('close', () => this.#close(new Error('The mail server closed the connection.')))
  }

  #hear = (piece: Buffer): void => {
    this.#received += this.#decoder.decode(piece, { stream: true })
    this.#patience ??= setTimeout(() => this.socket.destroy(new Error(ENDLESS)), this.patienceMs * PATIENCES_FOR_REPLY)
    if (this.#received.length > REPLY_MAX) this.socket.destroy(new Error(ENDLESS))
    this.#stir()
  }

  #close = (reason: Error): void => {
    this.#ended ??= reason
    clearTimeout(this.#patience)
    this.#stir()
  }

  /** Waits for the next reply. What the server says before it is asked is kept for whoever asks next. */
  async read(): Promise<Reply> {
    for (;;) {
      const reply = this.#takeReply()
      if (reply) return reply
      if (this.#ended) throw this.#ended
      await new Promise<void>((stirred) => {
        this.#stir = stirred
      })
    }
  }

  /** A reply goes on until a line whose code stands alone, or before a blank. */
  #takeReply(): Reply | null {
    const lines = this.#received.split('\r\n')
    const last = lines.findIndex((line, at) => at < lines.length - 1 && /^\d{3}( |$)/.test(line))
    if (last < 0) return null
    clearTimeout(this.#patience)
    this.#patience = undefined
    const reply = lines.splice(0, last + 1)
    this.#received = lines.join('\r\n')
    return { code: Number(reply.at(-1)?.slice(0, 3)), lines: reply, text: reply.join('\n') }
  }

  /** Gives the reply to a command. Any but the expected ones is a refusal, in which no secret is repeated. */
  async say(command: string, expected = [250], { isSecret = false } = {}): Promise<Reply> {
    if (/[\r\n]/.test(command)) this.end('An email address cannot have a line break in it.')
    this.socket.write(`${command}\r\n`)
    const reply = await this.read()
    if (expected.includes(reply.code)) return reply
    const said = isSecret ? 'the credentials were sent' : JSON.stringify(command.slice(0, 60))
    return this.end(
      `The mail server refused after ${said}: ${isSecret ? reply.text.replaceAll(command, '…') : reply.text}`,
    )
  }

  /** Hangs up, and says why. */
  end(why: string): never {
    this.socket.destroySoon()
    throw new Error(why)
  }

  /** Leaves the socket to another conversation, and forgets what was said and not read: anybody may have said it. */
  leave(): Socket {
    this.socket.setTimeout(0)
    this.socket.off('data', this.#hear)
    clearTimeout(this.#patience)
    this.#received = ''
    return this.socket
  }
}
