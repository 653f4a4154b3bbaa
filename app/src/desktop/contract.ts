/** What the desktop layer provides to the rest of the program, whatever it uses for the window. */
import type { Frame, Page } from 'puppeteer-core'
import type { Host } from '../core/host'

/** The services for the engine, and the window. */
export interface Desktop {
  host: Host
  openWindow(options: WindowOptions): Promise<AppWindow>
  /** Ends everything that this layer has started. */
  close(): Promise<void>
}

export interface WindowOptions {
  title: string
  /** The path of the page to show. */
  page: string
  /** The background until the page is drawn. */
  background: string
  size: Size
  minSize: Size
  menu: Menu[]
  /**
   * Runs in the page before its own scripts, and gives them access to the channel. Only its text is sent, so it may use
   * nothing from its module.
   */
  bridge(channel: PageChannel): void
  /** Answers the requests of the page. `page` is another object after each reload. */
  answer(name: string, payload: unknown, page: object, mark?: string): Promise<unknown>
}

export interface Size {
  width: number
  height: number
}

/** The page's end of the request channel. */
export interface PageChannel {
  request(name: string, payload: unknown, mark?: string): Promise<unknown>
  onCommand(name: string, handler: () => void): void
}

export interface Menu {
  title: string
  items: MenuItem[]
}

/**
 * An entry runs a function, or has one of the standard roles. An accelerator is written like "Ctrl+Shift+N", with the
 * keys in this order. On a Mac, Ctrl means the Command key.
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
  /** Sends a menu command to the page. */
  send(command: string): void
  /** Resolves when the person has closed the window. */
  closed: Promise<void>
  /** For tests: the whole window with its menu bar, and `frame`, the program's page in it. */
  page: Page
  frame: Frame
}
