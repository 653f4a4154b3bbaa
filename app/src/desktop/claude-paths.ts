/** Finds every settings file that Claude Desktop may use on this computer. */
import { existsSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { appDataFolder } from './folders'

const FILE = 'claude_desktop_config.json'

/** The usual file first, then those of the versions from Windows' store. */
export function claudeConfigPaths(): string[] {
  const usual = join(appDataFolder(), 'Claude', FILE)
  const local = process.env.LOCALAPPDATA
  if (!local) return [usual]
  const packaged = entries(join(local, 'Packages'), 'claude_')
    .map((folder) => join(folder, 'LocalCache', 'Roaming', 'Claude'))
    .filter((folder) => existsSync(folder))
  return [usual, ...[...packaged, ...entries(join(local, 'Claude-Data'), 'claude')].map((folder) => join(folder, FILE))]
}

function entries(folder: string, beginning: string): string[] {
  try {
    return readdirSync(folder)
      .filter((name) => name.toLowerCase().startsWith(beginning))
      .map((name) => join(folder, name))
  } catch {
    return []
  }
}
