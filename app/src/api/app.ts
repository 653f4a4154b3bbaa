/** The operations of the installation, which work with or without a company. */
import { readTheme, writeTheme } from '../core/installation'
import type { Engine } from './engine'

export const app = {
  'app:version': ({ host }: Engine) => host.version,

  /** Reads the window's theme, or changes it when the payload names one. */
  'app:theme': ({ host }: Engine, { theme }: { theme?: string | null }) => ({
    theme: theme == null ? readTheme(host) : writeTheme(host, theme),
  }),
}
