// Finds the Chromium-based browser of this computer. Plain JavaScript, as the set-up asks before any package is there.
import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'

/** The first browser that is there, or undefined. */
export function findBrowser() {
  return places().find((path) => existsSync(path))
}

/** Finds a program the way a shell does. */
export function findOnPath(/** @type {string} */ name) {
  const folders = (process.env.PATH ?? '').split(process.platform === 'win32' ? ';' : ':')
  return folders.map((folder) => join(folder, name)).find((path) => existsSync(path))
}

function places() {
  if (process.platform === 'win32') {
    const { ProgramFiles, LOCALAPPDATA, 'ProgramFiles(x86)': ProgramFilesX86 } = process.env
    const programs = ['Microsoft/Edge/Application/msedge.exe', 'Google/Chrome/Application/chrome.exe']
    return programs.flatMap((program) =>
      [ProgramFilesX86, ProgramFiles, LOCALAPPDATA].flatMap((folder) => (folder ? [join(folder, program)] : [])),
    )
  }
  if (process.platform === 'darwin') {
    return ['Google Chrome', 'Microsoft Edge', 'Chromium'].flatMap((name) =>
      ['/', homedir()].map((root) => join(root, 'Applications', `${name}.app`, 'Contents/MacOS', name)),
    )
  }
  const names = [
    'google-chrome',
    'google-chrome-stable',
    'microsoft-edge',
    'microsoft-edge-stable',
    'chromium',
    'chromium-browser',
  ]
  return names.flatMap((name) => findOnPath(name) ?? [])
}
