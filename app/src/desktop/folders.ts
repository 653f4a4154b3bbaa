/** Finds the folders for settings on this computer. */
import { accessSync, constants, mkdirSync } from 'node:fs'
import { homedir } from 'node:os'
import { join, resolve } from 'node:path'

/** The folder where programs keep their settings for the current person. */
export function appDataFolder(): string {
  if (process.platform === 'win32') return process.env.APPDATA || join(homedir(), 'AppData', 'Roaming')
  if (process.platform === 'darwin') return join(homedir(), 'Library', 'Application Support')
  return process.env.XDG_CONFIG_HOME || join(homedir(), '.config')
}

/**
 * This program's own settings folder. The environment variable ORVANE_SETTINGS can name another one, for a second copy
 * of the program on the same computer.
 */
export function settingsFolder(): string {
  const folder = resolve(process.env.ORVANE_SETTINGS || join(appDataFolder(), 'Orvane Viziv'))
  try {
    // Only the person themselves may read it.
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    accessSync(folder, constants.W_OK)
  } catch (error) {
    throw new Error(
      `Orvane Viziv cannot keep its settings in ${folder}. Name another folder in ORVANE_SETTINGS and start again. (${(error as Error).message})`,
    )
  }
  return folder
}
