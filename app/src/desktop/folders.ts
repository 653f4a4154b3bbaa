/** Where settings are kept on this computer. */
import { mkdirSync } from 'node:fs'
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
  mkdirSync(folder, { recursive: true })
  return folder
}
