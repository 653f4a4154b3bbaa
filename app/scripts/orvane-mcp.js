// What a desktop AI app starts to speak with the books. It holds none: each message from the app goes to the program that
// is open on this computer, with the app's own key. It needs nothing but Node, and writes nothing but messages.
import { createHash, createHmac, randomBytes } from 'node:crypto'
import { argv, env, stdin, stdout } from 'node:process'

const port = Number(env.ORVANE_API_PORT) || 7825
/** Earlier settings give it among the arguments. */
const key = env.ORVANE_KEY ?? argv[argv.indexOf('--token') + 1] ?? ''
/** The program hangs up on more. */
const MESSAGE_MAX_BYTES = 2 * 2 ** 20

const NOT_OPEN =
  'Orvane is not open on this computer, or its local API is off. Open Orvane with these books and try again.'
const NO_KEY =
  'Orvane does not know this app any more. In Orvane, open “Connect an AI”, connect this app again, and restart it.'
const TOO_LARGE = 'That is more than Orvane takes at once: a file has to be below 1.5 MB. Send a smaller one.'

const program = `http://127.0.0.1:${port}`

/** @typedef {{ id?: string | number | null, method?: string }} Message */

// Each message is a line. What else passes for the end of one, such as U+2028, may stand within a text.
let rest = ''
for await (const piece of stdin.setEncoding('utf8')) {
  const lines = (rest + piece).split('\n')
  rest = lines.pop() ?? ''
  for (const line of lines) if (line.trim()) answer(line)
}

/** Answers what came in one line: a message, or a list of them. */
async function answer(/** @type {string} */ line) {
  const messages = parsed(line)
  const reply = Array.isArray(messages) ? await answerAll(messages) : await ask(line, Object(messages))
  if (reply) stdout.write(`${JSON.stringify(reply)}\n`)
}

/** One after another, so that each finds what the one before has done. */
async function answerAll(/** @type {unknown[]} */ messages) {
  const replies = []
  for (const message of messages) {
    const reply = await ask(JSON.stringify(message), Object(message))
    if (reply) replies.push(reply)
  }
  return replies.length ? replies : null
}

/** Asks the program, and says in its place why it does not answer. */
async function ask(/** @type {string} */ text, /** @type {Message} */ message) {
  if (Buffer.byteLength(text) > MESSAGE_MAX_BYTES) return refusal(message, TOO_LARGE)
  try {
    const stranger = await whyNotTrusted()
    if (stranger) return refusal(message, stranger)
    const reply = await fetch(`${program}/mcp`, {
      method: 'POST',
      headers: { authorization: `Bearer ${key}`, 'content-type': 'application/json' },
      body: text,
    })
    if (reply.status === 202) return null
    const body = await reply.json()
    if (reply.ok) return body
    return refusal(message, reply.status === 401 ? NO_KEY : body.error)
  } catch {
    return refusal(message, NOT_OPEN)
  }
}

/**
 * While Orvane is closed, anybody on this computer can listen in its place. So the key goes only to whoever proves to know
 * it already, each time anew, and what others say is passed on to nobody.
 */
async function whyNotTrusted() {
  const nonce = randomBytes(16).toString('hex')
  const reply = await fetch(`${program}/api/proof?${new URLSearchParams({ key: key.slice(0, 12), nonce })}`)
  if (reply.status === 401) return NO_KEY
  const digest = createHash('sha256').update(key).digest()
  const proof = createHmac('sha256', digest).update(`${nonce} ${port}`).digest('hex')
  return (await reply.json()).data?.proof === proof ? null : NOT_OPEN
}

/** A tool's refusal goes to the assistant, which can read it. Nobody waits for the answer to a notification. */
function refusal(/** @type {Message} */ { id = null, method }, /** @type {string} */ sentence) {
  if (id === null) return null
  if (method !== 'tools/call') return { jsonrpc: '2.0', id, error: { code: -32603, message: sentence } }
  return { jsonrpc: '2.0', id, result: { content: [{ type: 'text', text: sentence }], isError: true } }
}

function parsed(/** @type {string} */ text) {
  try {
    return JSON.parse(text)
  } catch {
    // The program says what is wrong with it.
    return null
  }
}
