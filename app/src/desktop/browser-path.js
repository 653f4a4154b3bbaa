// Finds programs on this computer, above all its browser. This is plain JavaScript because the set-up uses it before
// any package is installed.
import { accessSync, constants } from 'node:fs'
import { homedir } from 'node:os'
import { delimiter, join } from 'node:path'

/** The path of the Chromium-based browser that shows the window, or undefined. */
export const findBrowser = () => process.env.ORVANE_BROWSER || browserPlaces().find(isProgram)

/** The path of a program on the PATH, or undefined. */
export const findProgram = (/** @type {string} */ name) => placesOnPath(name).find(isProgram)

function browserPlaces() {
  const { env, platform } = process
  if (platform === 'win32') {
    const roots = [env['PROGRAMFILES(X86)'], env.PROGRAMFILES, env.LOCALAPPDATA].filter((root) => root !== undefined)
    const names = ['Microsoft\\Edge\\Application\\msedge.exe', 'Google\\Chrome\\Application\\chrome.exe']
    return names.flatMap((name) => roots.map((root) => join(root, name)))
  }
  if (platform === 'darwin') {
    const roots = ['/Applications', join(homedir(), 'Applications')]
    // Chrome comes last: macOS hands links to any running copy of the person's own browser, and that is most often
    // Chrome.
    return ['Microsoft Edge', 'Chromium', 'Google Chrome'].flatMap((name) =>
      roots.map((root) => join(root, `${name}.app`, 'Contents', 'MacOS', name)),
    )
  }
  const names = ['google-chrome-stable', 'google-chrome', 'microsoft-edge-stable', 'chromium', 'chromium-browser']
  return names.flatMap(placesOnPath)
}

const placesOnPath = (/** @type {string} */ name) =>
  (process.env.PATH ?? '').split(delimiter).map((folder) => join(folder, name))

function isProgram(/** @type {string} */ path) {
  try {
    accessSync(path, constants.X_OK)
    return true
  } catch {
    return false
  }
}
