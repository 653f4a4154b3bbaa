// Provides a virtual screen on computers without one, such as servers.
import { spawn } from 'node:child_process'
import { once } from 'node:events'

export const hasDisplay = () =>
  process.platform !== 'linux' || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY)

/** Makes sure that this process and its children have a screen. */
export async function ensureDisplay() {
  if (!hasDisplay()) await openDisplay()
}

/** Starts a virtual screen for this process and its children. It ends with this process, even if that crashes. */
export async function openDisplay() {
  // Without `-noreset` it would begin anew whenever its last window closes, and refuse a browser that starts just then.
  const server = 'Xvfb -displayfd 3 -screen 0 1600x1000x24 -nolisten tcp -noreset'
  const screen = spawn('sh', ['-c', `${server} & read -r _; kill $!`], { stdio: ['pipe', 'ignore', 'ignore', 'pipe'] })
  const [number] = await once(/** @type {import('node:stream').Readable} */ (screen.stdio[3]), 'data')
  process.env.DISPLAY = `:${String(number).trim()}`
  delete process.env.WAYLAND_DISPLAY
  screen.unref()
  for (const pipe of screen.stdio) /** @type {import('node:net').Socket | null} */ (pipe)?.unref()
}
