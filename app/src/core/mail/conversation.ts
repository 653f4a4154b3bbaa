/** A conversation with a mail server: one command, then its reply. */
import type { Socket } from 'node:net'

/** Longer than any real reply of a mail server. */
const REPLY_MAX = 100_000
/**
 * How many times `patienceMs` a whole reply may take. A server that sends a little now and then would otherwise never
 * be given up.
 */
const PATIENCES_FOR_REPLY = 3

const ENDLESS = "The mail server's answer has no end."

interface Reply {
  code: number
  lines: string[]
  /** All its lines as one text, for error messages. */
  text: string
}

export class Conversation {
  #received = ''
  #ended: Error | null = null
  #stir = () => {}
  /** The timer that limits how long a reply may take once it has begun. */
  #patience: NodeJS.Timeout | undefined
  readonly #decoder = new TextDecoder()

  /** A server that sends nothing for `patienceMs` has stopped answering. */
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

  /** Waits for the next reply. If it has arrived already, it is returned at once. */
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

  /**
   * Takes a complete reply from what has arrived, or returns null. Its last line has a blank, or nothing, after the
   * code.
   */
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

  /**
   * Sends a command and returns the reply. Throws for any code that is not expected; a secret is not repeated in the
   * message.
   */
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

  /** Closes the connection, and throws with the reason. */
  end(why: string): never {
    this.socket.destroySoon()
    throw new Error(why)
  }

  /**
   * Hands the socket over to be encrypted. Anything received but not yet read is dropped, since somebody else may have
   * inserted it.
   */
  leave(): Socket {
    this.socket.setTimeout(0)
    this.socket.off('data', this.#hear)
    clearTimeout(this.#patience)
    this.#received = ''
    return this.socket
  }
}
