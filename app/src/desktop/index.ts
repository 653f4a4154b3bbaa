import type { Host } from '../core/host'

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
  size: { width: number; height: number }
  minSize: { width: number; height: number }
  menu: Menu[]
  /** Answers the page's one request channel. */
  answer(name: string, payload: unknown): Promise<unknown>
}

export interface Menu {
  title: string
  items: MenuItem[]
}

/** An entry runs something of the program's, or plays one of the window's own standard parts. */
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
}
