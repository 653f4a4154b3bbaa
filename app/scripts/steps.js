// Shows the steps of the commands on the terminal. If a step fails, the person gets one sentence that says what to do.
import { spawn } from 'node:child_process'

/** Error messages of programs and systems, with the sentence to show instead. */
const REASONS = /** @type {const} */ ([
  [/npm: (command )?not found/, 'This computer has no npm. Install Node.js from https://nodejs.org and start again.'],
  [/ENOSPC/, 'The disk is full. Make room on it and start again.'],
  [
    /CERT|certificate/,
    'A virus scanner or a proxy opens the connection, and Node.js does not know its certificate. Install the newest Node.js from https://nodejs.org and start again.',
  ],
  [
    /ENOTFOUND|EAI_AGAIN|ECONN|TIMEOUT|ETIMEDOUT|ENETUNREACH|EHOSTUNREACH|ERR_SOCKET|FETCH_ERROR|Failed to fetch/,
    'The program gets its parts from the internet, and this computer does not reach it. Connect it and start again.',
  ],
  [
    /EINTEGRITY/,
    'What came from the internet was damaged on its way. Start again, over another connection if need be.',
  ],
  [
    /EPERM|EBUSY|ENOTEMPTY/,
    'Another program uses this folder. Close Orvane Viziv, and the AI apps that are connected to it, and start again.',
  ],
  [/EACCES|EROFS/, 'The program may not write into its own folder. Move it into one of yours and start again.'],
])

/** Runs a step and shows how long it takes. If it fails, the command ends. */
export async function step(/** @type {string} */ what, /** @type {() => Promise<unknown>} */ work) {
  const startedAt = Date.now()
  const { isTTY } = process.stdout
  process.stdout.write(isTTY ? what : `${what}\n`)
  const tick = () => process.stdout.write(`\r${what} ${Math.round((Date.now() - startedAt) / 1000)} s`)
  const clock = isTTY ? setInterval(tick, 1000) : undefined
  try {
    await work()
  } catch (failure) {
    if (isTTY) process.stdout.write('\n')
    fail(failure)
  }
  clearInterval(clock)
  if (isTTY) process.stdout.write('\n')
}

/** @returns {never} */
export function fail(/** @type {unknown} */ failure) {
  const words = failure instanceof Error ? failure.message : String(failure)
  const reason = REASONS.find(([pattern]) => pattern.test(words))
  const said = words.trim().split('\n').slice(0, 2).join(' ').replace(/\.$/, '')
  stop(
    reason?.[1] ??
      `This did not work: ${said}. Start again; if that does not help, install the newest Node.js from https://nodejs.org and get the program anew.`,
  )
}

/** Runs another program without showing its output. If it fails, its error output becomes the error. */
export async function run(/** @type {string} */ command, /** @type {URL} */ folder) {
  // A virus scanner may decrypt the connection. Node then needs the system's certificates, if this version supports
  // that.
  const env = { ...process.env, NODE_USE_SYSTEM_CA: '1' }
  const program = spawn(command, { cwd: folder, env, shell: true, stdio: ['ignore', 'ignore', 'pipe'] })
  let words = ''
  program.stderr.on('data', (piece) => {
    words += piece
  })
  const code = await new Promise((resolve) => program.once('close', resolve))
  if (code !== 0) throw new Error(words || command)
}

/** @returns {never} */
export function stop(/** @type {string} */ sentence) {
  console.error(sentence)
  process.exit(1)
}
