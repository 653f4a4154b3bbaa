/** Where settings are kept on this computer. */
import { accessSync, constants, mkdirSync } from 'node:fs'
import { homedir } from 'node:os'
import { join, resolve } from 'node:path'

/** The folder in which this computer's programs keep their settings for the person who is using it. */
export function appDataFolder(): string {
  if (process.platform === 'win32') return process.env.APPDATA || join(homedir(), 'AppData', 'Roaming')
  if (process.platform === 'darwin') return join(homedir(), 'Library', 'Application Support')
  return process.env.XDG_CONFIG_HOME || join(homedir(), '.config')
}

/** This installation's own settings folder. ORVANE_SETTINGS names another, for a second copy on one machine. */
export function settingsFolder(): string {
  const folder = resolve(process.env.ORVANE_SETTINGS || join(appDataFolder(), 'Orvane Viziv'))
  try {
    // Nobody else who uses this computer has any business in it.
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    accessSync(folder, constants.W_OK)
  } catch (error) {
    throw new Error(
      `Orvane Viziv cannot keep its settings in ${folder}. Name another folder in ORVANE_SETTINGS and start again. (${(error as Error).message})`,
    )
  }
  return folder
}
