/** The operations of the installation itself, which work with or without an open company. */
import { believing } from '../core/certificates'
import { arrivedPercent } from '../core/folder/from-elsewhere'
import { parsed, textOf } from '../core/input'
import { readSettings, readTheme, writeSettings, writeTheme } from '../core/installation/settings'
import { DOWNLOAD_URL, FEED_URL } from '../core/installation/sites'
import { updateState, VERSION_MAX } from '../core/installation/update-check'
import { bytesOf } from '../core/services/reaching'
import type { Engine } from './engine'

const FEED_PATIENCE_MS = 8000
const FEED_MAX_BYTES = 100_000

export const installation = {
  'app:version': ({ host }: Engine) => host.version,

  /** Gives the window's theme, after changing it when the payload names one. */
  'app:theme': ({ host }: Engine, { theme }: { theme?: string | null }) => ({
    theme: theme == null ? readTheme(host) : writeTheme(host, theme),
  }),

  /** Looks for a newer version. If the maker's site does not answer, there is none. */
  async 'app:update'({ host }: Engine) {
    const { version: current } = host
    return { ...updateState(await releaseFeed(host), current, readSettings(host, 'update-dismissed.txt')), current }
  },

  /** Remembers that the person declined this version, so that it is not offered again. */
  'app:updateDismiss'({ host }: Engine, { version }: { version: string }): true {
    writeSettings(host, 'update-dismissed.txt', textOf(version).slice(0, VERSION_MAX))
    return true
  },

  /** How much of a company file from elsewhere has been taken over, while that is going on. */
  'app:opening': () => ({ percent: arrivedPercent() }),

  async 'app:openDownload'({ host }: Engine): Promise<true> {
    if (!host.openExternal) throw new Error('This build cannot open a browser.')
    await host.openExternal(DOWNLOAD_URL)
    return true
  },
}

async function releaseFeed(host: Engine['host']): Promise<unknown> {
  try {
    const signal = AbortSignal.timeout(FEED_PATIENCE_MS)
    const ask = host.fetch ?? fetch
    const reply = await believing(() => ask(FEED_URL, { headers: { accept: 'application/json' }, signal }))
    return reply.ok ? parsed(String(await bytesOf(reply, FEED_MAX_BYTES))) : null
  } catch {
    return null
  }
}
