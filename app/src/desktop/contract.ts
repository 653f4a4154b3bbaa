/** What this layer promises to the rest of the program, whatever window toolkit lies under it. */
import type { Frame, Page } from 'puppeteer-core'
import type { Host } from '../core/host'

/** The services that the engine is handed, and the one window. */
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
  /** Answers the page's one request channel. Each load of the page is a `page` of its own. */
  answer(name: string, payload: unknown, page: object, mark?: string): Promise<unknown>
}

export interface Size {
  width: number
  height: number
}

/** The page's end of the one request channel. */
export interface PageChannel {
  request(name: string, payload: unknown, mark?: string): Promise<unknown>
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
