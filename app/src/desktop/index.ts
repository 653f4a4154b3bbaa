/** Everything that the program needs from the machine: the window, dialogs, printing and secrets. */
import { join } from 'node:path'
import { version } from '../../../package.json'
import { claudeConfigPaths } from './claude-paths'
import type { AppWindow, Desktop } from './contract'
import { type Below, chooseFiles, chooseFolder } from './dialogs'
import { appDataFolder, settingsFolder } from './folders'
import { holdFolder } from './lock'
import { openExternal, reveal, showInFolder } from './opener'
import { createPrinter } from './printer'
import { createSecrets } from './secrets'
import { openWindow } from './window'
import { setResting } from './window-frame'

export type * from './contract'

/** Starts the desktop layer. Fails when the program is already running with the same settings folder. */
export function openDesktop(): Desktop {
  const configDir = settingsFolder()
  const letGo = holdFolder(configDir)
  const printer = createPrinter(join(configDir, 'printer'))
  const windows: AppWindow[] = []
  const ending = new AbortController()

  /** Shows a dialog, and keeps the window from taking input until it is answered. */
  async function overWindow<Answer>(ask: (below: Below) => Promise<Answer>): Promise<Answer> {
    const rest = (isResting: boolean) =>
      Promise.allSettled(windows.map(({ page }) => page.evaluate(setResting, isResting)))
    await rest(true)
    const pid = windows.at(-1)?.page.browser().process()?.pid
    return ask({ pid, ending: ending.signal }).finally(() => rest(false))
  }

  return {
    host: {
      version,
      configDir,
      claudeConfigPaths,
      appDataDir: appDataFolder(),
      chooseFolder: (question) => overWindow((below) => chooseFolder(question, below)),
      chooseFiles: (question) => overWindow((below) => chooseFiles(question, below)),
      reveal,
      showInFolder,
      openExternal,
      secrets: createSecrets(configDir),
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
