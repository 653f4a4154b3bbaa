/** The small files that an installation keeps in its settings folder, beside the companies and not in them. */
import { randomBytes } from 'node:crypto'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { textOfFile } from '../folder/files'
import type { Host } from '../host'
import { oneOf } from '../input'
import { type AllowedLinks, allowedLinks } from '../links'

type SettingsFile =
  'install-id.txt' | 'theme.txt' | 'update-dismissed.txt' | 'multiuser.json' | 'companies.txt' | 'allowed-links.txt'

/** A settings file's text, or empty text when there is none. */
export function readSettings({ configDir }: Pick<Host, 'configDir'>, file: SettingsFile): string {
  if (!configDir) return ''
  try {
    return textOfFile(join(configDir, file)).trim()
  } catch {
    return ''
  }
}

export function writeSettings({ configDir }: Pick<Host, 'configDir'>, file: SettingsFile, text: string): void {
  if (!configDir) return
  mkdirSync(configDir, { recursive: true })
  writeFileSync(join(configDir, file), text)
}

/** What names this installation to the maker's service; empty where the settings folder cannot be used. */
export function installationId(host: Pick<Host, 'configDir'>): string {
  if (!host.configDir) return ''
  try {
    // A name that cannot be read now is still this installation's: a new one would cut its ties to the service.
    const kept = textOfFile(join(host.configDir, 'install-id.txt')).trim()
    if (/^[\w-]{16,64}$/.test(kept)) return kept
    const id = randomBytes(18).toString('base64url')
    writeSettings(host, 'install-id.txt', id)
    return id
  } catch {
    return ''
  }
}

/** The links of any company that were made or allowed on this computer, as their digests. */
export const linksAllowedHere = (host: Pick<Host, 'configDir'>): AllowedLinks =>
  allowedLinks(readSettings(host, 'allowed-links.txt').split('\n'), (digests) => {
    try {
      writeSettings(host, 'allowed-links.txt', digests.join('\n'))
    } catch {
      // They hold until the program ends. The next time, somebody is asked about them again.
    }
  })

export const THEMES = ['system', 'light', 'dark'] as const
export type Theme = (typeof THEMES)[number]

/** The window's theme. "system" means that nobody has chosen one. */
export function readTheme(host: Pick<Host, 'configDir'>): Theme {
  const kept = readSettings(host, 'theme.txt')
  return THEMES.find((theme) => theme === kept) ?? 'system'
}

export function writeTheme(host: Pick<Host, 'configDir'>, chosen: string): Theme {
  const theme = oneOf(chosen, THEMES, `There is no ${chosen} theme.`)
  writeSettings(host, 'theme.txt', theme)
  return theme
}
