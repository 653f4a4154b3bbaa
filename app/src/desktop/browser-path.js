// Finds programs of this computer, its browser first. Plain JavaScript: the set-up asks before any package is there.
import { accessSync, constants } from 'node:fs'
import { homedir } from 'node:os'
import { delimiter, join } from 'node:path'

/** The Chromium-based browser that draws the window, or undefined. */
export const findBrowser = () => process.env.ORVANE_BROWSER || browserPlaces().find(isProgram)

/** A program by its name, as a shell finds it, or undefined. */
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
    // A Mac hands links to every copy of the person's own browser, this one too. That is most often Chrome.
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
