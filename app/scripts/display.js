// A screen for the window on a computer that has none, such as a server.
import { spawn } from 'node:child_process'
import { once } from 'node:events'

export const hasDisplay = () =>
  process.platform !== 'linux' || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY)

/** Gives this process and its children a virtual screen where there is none. It ends with this process. */
export async function ensureDisplay() {
  if (hasDisplay()) return
  const screen = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', '1600x1000x24', '-nolisten', 'tcp'], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  })
  process.once('exit', () => screen.kill())
  const [number] = await once(/** @type {import('node:stream').Readable} */ (screen.stdio[3]), 'data')
  process.env.DISPLAY = `:${String(number).trim()}`
  screen.unref()
}
