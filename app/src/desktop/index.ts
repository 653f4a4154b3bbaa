import { join } from 'node:path'
import type { Frame, Page } from 'puppeteer-core'
import { version } from '../../../package.json'
import type { Host } from '../core/host'
import { claudeConfigPaths } from './claude-paths'
import { chooseFiles, chooseFolder } from './dialogs'
import { settingsFolder } from './folders'
import { holdFolder } from './lock'
import { openExternal, reveal, showInFolder } from './opener'
import { createPrinter } from './printer'
import { createSecrets } from './secrets'
import { openWindow } from './window'
import { setResting } from './window-frame'

/** The machine behind one small door: the services that the engine is handed, and the one window. */
export interface Desktop {
  host: Host
  openWindow(options: WindowOptions): Promise<AppWindow>
  /** Ends everything this layer started: windows, printers, their processes. */
  close(): Promise<void>
}

export interface WindowOptions {
  title: string
  /** The page to show: a file of the program. */
  page: string
  /** The colour behind the page until it has painted. */
  background: string
  size: Size
  minSize: Size
  menu: Menu[]
  /** Runs in the page before its own scripts, and gives them what they may use of the channel. It stands alone. */
  bridge(channel: PageChannel): void
  /** Answers the page's one request channel. */
  answer(name: string, payload: unknown): Promise<unknown>
}

export interface Size {
  width: number
  height: number
}

/** The page's end of the one request channel. */
export interface PageChannel {
  request(name: string, payload: unknown): Promise<unknown>
  onCommand(name: string, handler: () => void): void
}

export interface Menu {
  title: string
  items: MenuItem[]
}

/**
 * An entry runs something of the program's, or plays one of the window's own standard parts. An accelerator is written
 * "Ctrl+Shift+N", in this order; on a Mac, Ctrl stands for the Command key.
 */
export type MenuItem = { label: string; accelerator?: string; run(): void } | { role: MenuRole } | 'separator'

export type MenuRole =
  | 'quit'
  | 'close'
  | 'undo'
  | 'redo'
  | 'cut'
  | 'copy'
  | 'paste'
  | 'selectAll'
  | 'reload'
  | 'devTools'
  | 'actualSize'
  | 'zoomIn'
  | 'zoomOut'
  | 'fullScreen'

export interface AppWindow {
  /** Tells the page that a menu command was given. */
  send(command: string): void
  /** Resolves when the person has closed the window. */
  closed: Promise<void>
  /** The whole window, menu bar included, and in it the program's page: for tests that click, type and look. */
  page: Page
  frame: Frame
}

/** Opens the door, once at a time for one settings folder: a second start fails and changes nothing. */
export function openDesktop(): Desktop {
  const configDir = settingsFolder()
  const letGo = holdFolder(configDir)
  const printer = createPrinter(join(configDir, 'printer'))
  const windows: AppWindow[] = []
  const ending = new AbortController()

  /** A dialog is the window's own: the window rests until it is answered. */
  async function overWindow<Answer>(ask: () => Promise<Answer>): Promise<Answer> {
    const rest = (isResting: boolean) =>
      Promise.allSettled(windows.map(({ page }) => page.evaluate(setResting, isResting)))
    await rest(true)
    return ask().finally(() => rest(false))
  }

  return {
    host: {
      version,
      configDir,
      claudeConfigPaths,
      chooseFolder: (question) => overWindow(() => chooseFolder(question, ending.signal)),
      chooseFiles: (question) => overWindow(() => chooseFiles(question, ending.signal)),
      reveal,
      showInFolder,
      openExternal,
      secrets: createSecrets(),
      renderPdf: printer.renderPdf,
    },
    async openWindow(options) {
      const window = await openWindow(options, join(configDir, 'window'))
      windows.push(window)
      return window
    },
    async close() {
      ending.abort()
      await Promise.all([printer.close(), ...windows.map(({ page }) => page.browser().close())])
      letGo()
    },
  }
}
