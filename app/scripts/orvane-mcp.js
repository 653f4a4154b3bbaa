// The script that a desktop AI app starts to reach the books. It passes each message, with the app's key, to the
// program that is open on this computer. It needs only Node, and prints nothing but messages.
import { createHash, createHmac, randomBytes } from 'node:crypto'
import { argv, env, stdin, stdout } from 'node:process'

const port = Number(env.ORVANE_API_PORT) || 7825
/** Older settings pass the key as an argument. */
const key = env.ORVANE_KEY ?? argv[argv.indexOf('--token') + 1] ?? ''
/** The program closes the connection if a message is larger. */
const MESSAGE_MAX_BYTES = 2 * 2 ** 20

const NOT_OPEN =
  'Orvane is not open on this computer, or its local API is off. Open Orvane with these books and try again.'
const NO_KEY =
  'Orvane does not know this app any more. In Orvane, open “Connect an AI”, connect this app again, and restart it.'
const OTHER_BOOKS =
  'This app was connected to the books of another company than the one that is open in Orvane. Open that company there. Or, to use this app with the open one, choose “Connect an AI” in Orvane, connect this app again, and restart it.'
const TOO_LARGE = 'That is more than Orvane takes at once: a file has to be below 1.5 MB. Send a smaller one.'

const program = `http://127.0.0.1:${port}`

/** @typedef {{ id?: string | number | null, method?: string }} Message */

// Each message is one line, which ends only at "\n". Other line separators, such as U+2028, may be part of a text.
let rest = ''
for await (const piece of stdin.setEncoding('utf8')) {
  const lines = (rest + piece).split('\n')
  rest = lines.pop() ?? ''
  for (const line of lines) if (line.trim()) answer(line)
}

/** Answers one line: a message, or a list of messages. */
async function answer(/** @type {string} */ line) {
  const messages = parsed(line)
  const reply = Array.isArray(messages) ? await answerAll(messages) : await ask(line, Object(messages))
  if (reply) stdout.write(`${JSON.stringify(reply)}\n`)
}

/** Sends them one after another, since a message may depend on the one before. */
async function answerAll(/** @type {unknown[]} */ messages) {
  const replies = []
  for (const message of messages) {
    const reply = await ask(JSON.stringify(message), Object(message))
    if (reply) replies.push(reply)
  }
  return replies.length ? replies : null
}

/** Passes a message to the program. If the program does not answer, the reply says why. */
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
    return refusal(message, reply.status === 401 ? whyUnknown(body) : body.error)
  } catch {
    return refusal(message, NOT_OPEN)
  }
}

/**
 * Checks that Orvane is answering before the key is sent. While Orvane is closed, any other program could listen on its
 * port. So it has to prove each time that it knows the key already.
 */
async function whyNotTrusted() {
  const nonce = randomBytes(16).toString('hex')
  const reply = await fetch(`${program}/api/proof?${new URLSearchParams({ key: key.slice(0, 12), nonce })}`)
  if (reply.status === 401) return whyUnknown(await reply.json())
  const digest = createHash('sha256').update(key).digest()
  const proof = createHmac('sha256', digest).update(`${nonce} ${port}`).digest('hex')
  return (await reply.json()).data?.proof === proof ? null : NOT_OPEN
}

/** Why a key was not recognised. The words are from here: until it is trusted, nobody else's reach the assistant. */
function whyUnknown(/** @type {{ isOfOtherBooks?: boolean }} */ { isOfOtherBooks }) {
  return isOfOtherBooks ? OTHER_BOOKS : NO_KEY
}

/**
 * The reply for a failed message; null for a notification, which expects none. For a tool it is a result, so that the
 * assistant can read it.
 */
function refusal(/** @type {Message} */ { id = null, method }, /** @type {string} */ sentence) {
  if (id === null) return null
  if (method !== 'tools/call') return { jsonrpc: '2.0', id, error: { code: -32603, message: sentence } }
  return { jsonrpc: '2.0', id, result: { content: [{ type: 'text', text: sentence }], isError: true } }
}

function parsed(/** @type {string} */ text) {
  try {
    return JSON.parse(text)
  } catch {
    // The program itself will answer that this is no JSON.
    return null
  }
}
