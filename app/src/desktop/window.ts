/** Opens the program's window: a browser window without tabs or an address bar. */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { Browser, CDPSession, Page } from 'puppeteer-core'
import { inWords, startBrowser } from './browser'
import { serveChannel } from './channel'
import type { AppWindow, Size, WindowOptions } from './contract'
import { layOutMenus } from './menu'
import { ROLES } from './roles'
import { drawFrame, frameHtml, goToMenu, setTheme } from './window-frame'
import { keepWindow, type WindowEvent } from './window-keys'

/** Opens the window with its own browser profile. */
export async function openWindow(options: WindowOptions, profile: string): Promise<AppWindow> {
  mkdirSync(profile, { recursive: true })
  const file = join(profile, 'window.html')
  writeFileSync(file, frameHtml(options.title, options.background))
  const { width, height } = options.size
  const browser = await startBrowser(profile, [`--app=${pathToFileURL(file)}`, `--window-size=${width},${height}`])
  return inWords(
    fillWindow(browser, options),
    'The browser that draws the window went away before it was ready. Start again, or name another one in ORVANE_BROWSER.',
  )
}

async function fillWindow(browser: Browser, options: WindowOptions): Promise<AppWindow> {
  const [page] = await browser.pages()
  if (!page) throw new Error('The browser has no page.')
  const closed = new Promise<void>((resolve) => {
    page.once('close', () => resolve())
    browser.once('disconnected', () => resolve())
  })
  const session = await page.createCDPSession()
  // The browser runs these in order, so the bridge is there before the page loads. Awaiting each one would only take
  // longer.
  const [channel] = await Promise.all([serveChannel(session, options), furnish(page, session, options)])
  // The frame is found by its place, since the browser may write the address of a file differently.
  const frame = await page.waitForFrame((frame) => frame.parentFrame() !== null && frame.url().startsWith('file:'))
  const isLoaded = frame.waitForFunction(() => document.readyState === 'complete')
  await Promise.all([isLoaded, fitOnScreen(page, session, options.size)])
  return { send: channel.command, closed, page, frame }
}

/**
 * The isolated world in which the window's scripts run, apart from the page's, and the function by which they report
 * events.
 */
const WORLD = 'window'
const BINDING = 'tellWindow'

/** Draws the menu bar and the page, and handles the events that the window reports. */
async function furnish(page: Page, session: CDPSession, { menu, page: file, minSize }: WindowOptions) {
  const { drawn, shortcuts, actions } = layOutMenus(menu, async (role) => {
    const frame = page.mainFrame().childFrames()[0]
    if (frame) await ROLES[role].play({ page, frame, session }).catch(() => {})
  })
  const keepLarge = sizeKeeper(page, session, minSize)

  session.on('Runtime.bindingCalled', ({ name, payload }) => {
    if (name !== BINDING) return
    const event: WindowEvent = JSON.parse(payload)
    if ('run' in event) actions[event.run]?.()
    else if ('menuTitle' in event) page.evaluate(goToMenu, event.menuTitle).catch(() => {})
    else if ('theme' in event) page.evaluate(setTheme, event.theme).catch(() => {})
    else keepLarge(event.resized)
  })

  const isMac = process.platform === 'darwin'
  const given = (value: unknown) => JSON.stringify(value)
  const listening = session.send('Runtime.addBinding', { name: BINDING, executionContextName: WORLD })
  const drawing = session.send('Page.addScriptToEvaluateOnNewDocument', {
    worldName: WORLD,
    runImmediately: true,
    source: `(() => {
      const send = ${BINDING}
      const tell = (event) => send(JSON.stringify(event))
      ;(${keepWindow})(${given(shortcuts)}, ${isMac}, tell)
      const draw = () => (${drawFrame})(${given(drawn)}, ${given(pathToFileURL(file))}, ${isMac}, tell)
      if (window !== top) return
      if (document.body) draw()
      else addEventListener('DOMContentLoaded', draw)
    })()`,
  })
  await Promise.all([listening, drawing])
}

/** Enlarges a window that was made too small, once the person has stopped resizing it. */
function sizeKeeper(page: Page, session: CDPSession, minSize: Size) {
  let settled: NodeJS.Timeout | undefined
  return ({ width, height }: Size) => {
    clearTimeout(settled)
    if (width >= minSize.width && height >= minSize.height) return
    const allowed = { width: Math.max(width, minSize.width), height: Math.max(height, minSize.height) }
    settled = setTimeout(() => fitOnScreen(page, session, allowed).catch(() => {}), 150)
  }
}

/** Sets the window's size, limited to its screen, and moves it fully into view. */
async function fitOnScreen(page: Page, session: CDPSession, size: Size): Promise<void> {
  const { windowId, bounds } = await session.send('Browser.getWindowForTarget')
  if (bounds.windowState !== 'normal') return
  const room = await page.evaluate(() => {
    const { availLeft, availTop, availWidth, availHeight } = screen as Screen & { availLeft: number; availTop: number }
    return { left: availLeft, top: availTop, width: availWidth, height: availHeight }
  })
  const width = Math.min(size.width, room.width)
  const height = Math.min(size.height, room.height)
  const left = Math.max(room.left, Math.min(bounds.left ?? 0, room.left + room.width - width))
  const top = Math.max(room.top, Math.min(bounds.top ?? 0, room.top + room.height - height))
  await session.send('Browser.setWindowBounds', { windowId, bounds: { left, top, width, height } })
}
