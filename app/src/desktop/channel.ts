/** The request channel between the page and this process: both ends of it. */
import { promisify } from 'node:util'
import { gzip } from 'node:zlib'
import type { CDPSession } from 'puppeteer-core'
import type { PageChannel, WindowOptions } from './contract'

const BINDING = 'sendToProgram'

/** Long answers are compressed, since the browser reads its pipe slowly. */
const PACKED_FROM_LENGTH = 50_000
const pack = promisify(gzip)

/**
 * Gives each load of the page its end of the channel before the page's own scripts run. The result sends menu commands
 * to the page.
 */
export async function serveChannel(session: CDPSession, options: Pick<WindowOptions, 'bridge' | 'answer'>) {
  /** The page's end of the channel. A reload brings another one. */
  let page: { context: number; receive: string } | undefined

  async function deliver(message: object, to = page) {
    const text = JSON.stringify(message)
    const isPacked = text.length >= PACKED_FROM_LENGTH
    const value = isPacked ? (await pack(text, { level: 1 })).toString('base64') : text
    if (!to || to !== page) return
    await session
      .send('Runtime.callFunctionOn', {
        objectId: to.receive,
        functionDeclaration: 'function (text, isPacked) { this(text, isPacked) }',
        arguments: [{ value }, { value: isPacked }],
      })
      .catch(() => {}) // The page went away; nobody waits for the answer any more.
  }

  session.on('Runtime.consoleAPICalled', ({ type, args, executionContextId }) => {
    const receive = args[1]?.objectId
    if (type === 'debug' && args[0]?.value === BINDING && receive) page = { context: executionContextId, receive }
  })

  session.on('Runtime.bindingCalled', async ({ name, payload, executionContextId }) => {
    const asker = page
    if (name !== BINDING || executionContextId !== asker?.context) return
    const request = JSON.parse(payload)
    try {
      const reply = await options.answer(request.name, request.payload, asker, request.mark)
      await deliver({ id: request.id, reply }, asker)
    } catch (error) {
      await deliver({ id: request.id, failure: error instanceof Error ? error.message : String(error) }, asker)
    }
  })

  await Promise.all([
    session.send('Page.enable'),
    session.send('Runtime.enable'),
    session.send('Runtime.addBinding', { name: BINDING }),
    session.send('Page.addScriptToEvaluateOnNewDocument', {
      source: `(${openChannel})(${JSON.stringify(BINDING)}, ${options.bridge})`,
    }),
  ])
  return { command: (name: string) => deliver({ command: name }) }
}

/**
 * Runs in the page. Only the bridge receives the channel; nothing of it stays where the page's scripts could reach it.
 */
function openChannel(binding: string, bridge: (channel: PageChannel) => void) {
  const globals = globalThis as unknown as Record<string, (text: string) => void>
  const send = globals[binding]
  delete globals[binding]
  const isProgramPage = window.parent === window.top && window !== window.top
  if (!send || !isProgramPage) return

  const waiting = new Map<number, { resolve(reply: unknown): void; reject(error: Error): void }>()
  const handlers = new Map<string, (() => void)[]>()
  let lastId = 0

  const receive = async (text: string, isPacked: boolean) => {
    const message = isPacked ? await unpack(text) : JSON.parse(text)
    if (message.command) {
      for (const handler of handlers.get(message.command) ?? []) handler()
      return
    }
    const asker = waiting.get(message.id)
    waiting.delete(message.id)
    if (message.failure === undefined) asker?.resolve(message.reply)
    else asker?.reject(new Error(message.failure))
  }
  const unpack = (text: string) => {
    const bytes = Uint8Array.from(atob(text), (letter) => letter.charCodeAt(0))
    return new Response(new Blob([bytes]).stream().pipeThrough(new DecompressionStream('gzip'))).json()
  }
  // The console passes `receive` to the program as an object, so the page needs no global name for it.
  console.debug(binding, receive)

  bridge({
    request: (name, payload, mark) =>
      new Promise((resolve, reject) => {
        lastId++
        waiting.set(lastId, { resolve, reject })
        send(JSON.stringify({ id: lastId, name, payload, mark }))
      }),
    onCommand: (name, handler) => {
      handlers.set(name, [...(handlers.get(name) ?? []), handler])
    },
  })
}
