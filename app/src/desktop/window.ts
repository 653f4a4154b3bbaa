/** The program's window: a browser's window without the browser around it. */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { CDPSession, Page } from 'puppeteer-core'
import { startBrowser } from './browser'
import { serveChannel } from './channel'
import type { AppWindow, Size, WindowOptions } from './contract'
import { layOutMenus } from './menu'
import { ROLES } from './roles'
import { drawFrame, frameHtml, goToMenu, setTheme } from './window-frame'
import { keepWindow, type WindowEvent } from './window-keys'

/** Opens the window, in a browser profile of its own. */
export async function openWindow(options: WindowOptions, profile: string): Promise<AppWindow> {
  const page = await openPage(options, profile)
  const closed = new Promise<void>((resolve) => {
    page.once('close', () => resolve())
    page.browser().once('disconnected', () => resolve())
  })
  const session = await page.createCDPSession()
  // The browser takes these in order, so the page finds its bridge; waiting for each would only cost time.
  const [channel] = await Promise.all([serveChannel(session, options), furnish(page, session, options)])
  const frame = await page.waitForFrame((frame) => frame.url() === `${pathToFileURL(options.page)}`)
  await frame.waitForFunction(() => document.readyState === 'complete')
  return { send: channel.command, closed, page, frame }
}

async function openPage({ title, background, size }: WindowOptions, profile: string): Promise<Page> {
  mkdirSync(profile, { recursive: true })
  const file = join(profile, 'window.html')
  writeFileSync(file, frameHtml(title, background))
  const flags = [`--app=${pathToFileURL(file)}`, `--window-size=${size.width},${size.height}`]
  const [page] = await (await startBrowser(profile, flags)).pages()
  if (!page) throw new Error('The program’s window did not open.')
  return page
}

/** The world beside the page's own scripts in which the window's scripts run, and their way to this process. */
const WORLD = 'window'
const BINDING = 'tellWindow'

/** Draws the menu bar and the program's page below it, and answers what the window reports. */
async function furnish(page: Page, session: CDPSession, { menu, page: file, minSize }: WindowOptions) {
  const { drawn, shortcuts, actions } = layOutMenus(menu, async (role) => {
    const frame = page.mainFrame().childFrames()[0]
    if (frame) await ROLES[role].play({ page, frame, session }).catch(() => {})
  })
  const keepLarge = sizeKeeper(session, minSize)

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

/** Brings a window that was made too small back to its smallest size, once the person has let go of its edge. */
function sizeKeeper(session: CDPSession, minSize: Size) {
  let settled: NodeJS.Timeout | undefined
  return ({ width, height }: Size) => {
    clearTimeout(settled)
    if (width >= minSize.width && height >= minSize.height) return
    settled = setTimeout(async () => {
      const { windowId, bounds } = await session.send('Browser.getWindowForTarget')
      if (bounds.windowState !== 'normal') return
      const allowed = { width: Math.max(width, minSize.width), height: Math.max(height, minSize.height) }
      await session.send('Browser.setWindowBounds', { windowId, bounds: allowed })
    }, 150)
  }
}
