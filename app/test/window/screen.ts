/** Gives each file of window tests its own virtual screen, so that no other window covers it or takes the focus. */
import { openDisplay } from '../../scripts/display'

if (process.platform === 'linux') await openDisplay()
